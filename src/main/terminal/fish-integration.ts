/*
 * Builds the script that makes a fish shell report its prompts and commands as OSC 133 sequences.
 * The script reads a nonce from a file, deletes the file, and puts the nonce in the reports it
 * prints from fish's events. Before a prompt it reports the last status and the folder with a
 * fresh token, which the wrapped prompt repeats at its end. Before a command runs it reports the
 * line, and afterwards it stores the status for the next prompt. A key binding reports the line
 * being edited, unless it is longer than the shared limit.
 */
import { EDIT_LINE_LIMIT as MAX_REPORTED_LINE_CHARS, PREAMBLE } from './integration-parts.ts';

/**
 * Backslashes are doubled first; the other way round, the backslash added before a quote would be
 * doubled too and the quote would end the string. The path a'b becomes 'a\'b'.
 */
const quoteForFish = (text: string) => `'${text.replaceAll('\\', '\\\\').replaceAll("'", "\\'")}'`;

/** As `ZSH_RC`, for the fish of an agent. It is read before the user's own prompt exists, so it waits for the first one. */
export const fishIntegrationScript = (nonceFile: string): string => `${PREAMBLE}
if status is-interactive; and test -r ${quoteForFish(nonceFile)}
    set -g __qor_nonce (cat ${quoteForFish(nonceFile)})
    /bin/rm -f -- ${quoteForFish(nonceFile)}

    function fish_command_not_found
        echo "fish: Unknown command: $argv[1]" >&2
    end

    function __qor_encode
        string join \\n -- $argv | string collect | string escape --style=url
    end

    function __qor_report_edit_line
        set -l line (commandline | string collect)
        test -n "$__qor_prompt_token"; and test (string length -- "$line") -le ${MAX_REPORTED_LINE_CHARS}; or return
        printf '\\e]133;E;Line=%s;B=%s;%s\\a' (__qor_encode "$line") $__qor_prompt_token $__qor_nonce
    end

    function __qor_before_prompt --on-event fish_prompt
        set -l keys emacs
        test "$fish_key_bindings" = fish_vi_key_bindings; and set keys vi
        if not functions -q __qor_user_prompt
            functions -c fish_prompt __qor_user_prompt
            function fish_prompt
                __qor_user_prompt
                printf '\\e]133;B;%s\\a' $__qor_prompt_token
            end
            bind \\cx\\cv __qor_report_edit_line
        end
        set -g __qor_prompt_token (/usr/bin/od -An -N16 -tx1 /dev/urandom | string replace -ra '[^0-9a-f]' '' | string join '')
        set -q __qor_status; or set -g __qor_status 0
        printf '\\e]133;D;%s;%s\\a' $__qor_status $__qor_nonce
        printf '\\e]133;P;Cwd=%s;Keys=%s;Paste=1;NotFound=0;Edit=1;B=%s;Pid=%s;%s\\a\\e]133;A;%s\\a' \\
            (__qor_encode "$PWD") $keys $__qor_prompt_token $fish_pid $__qor_nonce $__qor_nonce
    end

    function __qor_before_command --on-event fish_preexec
        set -l line (string sub -l ${MAX_REPORTED_LINE_CHARS} -- "$argv[1]" | string collect)
        printf '\\e]133;C;cmdline_url=%s;%s\\a' (__qor_encode "$line") $__qor_nonce
    end

    function __qor_after_command --on-event fish_postexec
        set -g __qor_status $status
    end
end
`;
