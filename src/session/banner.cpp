// Version and banner.
#include "session/banner.h"

#include "orvel_veldra.h"

#include <sys/utsname.h>

#define TEXT_OF(number) TEXT_OF_VALUE(number)
#define TEXT_OF_VALUE(value) #value
#define VERSION TEXT_OF(VELDRA_VERSION_MAJOR) "." TEXT_OF(VELDRA_VERSION_MINOR) "-" TEXT_OF(VELDRA_VERSION_PATCH)
#define RELEASE_MONTH "December"
#define RELEASE_YEAR "2026"
#define BUILD_DATE __DATE__ " " __TIME__

#if defined(__linux__)
#define BUILD_SYSTEM "Linux"
#elif defined(__APPLE__)
#define BUILD_SYSTEM "Darwin"
#else
#define BUILD_SYSTEM "Unix"
#endif
#define BUILD_PLATFORM BUILD_SYSTEM ", C++ compiler " __VERSION__

static constexpr int end_width = 84;

// ---- Version ----

int32_t orvel_veldra_get_version_major(void)
{
    return VELDRA_VERSION_MAJOR;
}

int32_t orvel_veldra_get_version_minor(void)
{
    return VELDRA_VERSION_MINOR;
}

int32_t orvel_veldra_get_version_patch(void)
{
    return VELDRA_VERSION_PATCH;
}

const char *orvel_veldra_get_version_string(void)
{
    return "Veldra " VERSION;
}

const char *orvel_veldra_get_version_ident_string(void)
{
    return "$Veldra: " VERSION " " RELEASE_MONTH " " RELEASE_YEAR " $\n"
           "$Veldra: surface meshes of CAD models $\n"
           "$Veldra: " BUILD_DATE " " BUILD_PLATFORM " $\n";
}

// ---- Banner ----

veldra_banner veldra_banner_new(int mode)
{
    return {"OV-Veldra", "Orvel " VERSION " (" RELEASE_MONTH ", " RELEASE_YEAR ")", BUILD_DATE " on " BUILD_PLATFORM,
            orvel_core_get_version_string(), mode};
}

static int append_row(text_buffer &text, int indent, char c, int count)
{
    TRY(text.append_format("%*s", indent, ""));
    for (int i = 0; i < count; i++)
        TRY(text.append({&c, 1}));
    return text.append("\n");
}

int veldra_banner_host_system(text_buffer &text)
{
    utsname host;
    if (uname(&host) < 0)
        return status_ok;
    return text.append_format("%s %s, %d-bit", host.sysname, host.release, 8 * sizeof(void *));
}

int veldra_banner_start_text(const veldra_banner &banner, const std::tm *now, text_buffer &text)
{
    static const char *const months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                         "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    text.clear();
    if (banner.mode < 1)
        return status_ok;
    const int width = static_cast<int>(std::strlen(banner.product) + 4 + std::strlen(banner.version));
    char date[32] = " ", time[32] = " ";
    if (now) {
        format_text(date, "%02d-%s-%04d", now->tm_mday, months[now->tm_mon], now->tm_year + 1900);
        format_text(time, "%02d:%02d:%02d", now->tm_hour, now->tm_min, now->tm_sec);
    }
    TRY(text.append("\n"));
    TRY(append_row(text, 4, '=', width));
    TRY(text.append_format("    %s -- %s\n", banner.product, banner.version));
    TRY(append_row(text, 4, '=', width));
    TRY(text.append_format("\n\n        Running %s\n", banner.product));
    TRY(text.append_format("           date of run: %s AT %s\n", date, time));
    TRY(text.append("           running on : "));
    TRY(veldra_banner_host_system(text));
    return text.append_format("\n           using modules: \n                %s\n\n", banner.module);
}

static int append_centred(text_buffer &text, const text_buffer &line)
{
    const int indent = line.length() <= end_width - 2 ? (end_width - line.length()) / 2 : 0;
    return text.append_format("%*s%s\n", indent, "", line.c_str());
}

int veldra_banner_end_text(const veldra_banner &banner, text_buffer &text)
{
    text.clear();
    if (banner.mode < 1)
        return status_ok;
    text_buffer title, end, build;
    TRY(title.append_format("%s -- %s", banner.product, banner.version));
    TRY(end.append_format("END OF SESSION - %s", banner.product));
    TRY(build.append_format("compiled %s", banner.build));
    TRY(text.append("\n"));
    TRY(append_row(text, 0, '=', end_width));
    TRY(append_centred(text, title));
    TRY(append_centred(text, end));
    TRY(append_centred(text, build));
    return append_row(text, 0, '=', end_width);
}
