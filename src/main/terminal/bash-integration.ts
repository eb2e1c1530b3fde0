import { EDIT_LINE_LIMIT as MAX_REPORTED_LINE_CHARS, nonceLoadingLine, PREAMBLE } from './integration-parts.ts';

/** As `ZSH_RC`, for bash. Older ones than 4.4 cannot tell when a command begins, and stay silent. */
export const bashIntegrationScript = (nonceFile?: string): string => `${PREAMBLE}
${nonceFile === undefined ? '' : `${nonceLoadingLine('bash', nonceFile)}\nunset -f command_not_found_handle\n`}
[[ $- == *i* && -n "$__qor_nonce" ]] || return 0
(( BASH_VERSINFO[0] * 100 + BASH_VERSINFO[1] >= 404 )) || return 0

__qor_encode() {
  local LC_ALL=C qor_text="$1" qor_char qor_index
  REPLY="$qor_text"
  [[ "$qor_text" == *[%\\;[:cntrl:]]* ]] || return 0
  REPLY=
  for (( qor_index = 0; qor_index < \${#qor_text}; qor_index++ )); do
    qor_char="\${qor_text:qor_index:1}"
    [[ "$qor_char" == [%\\;[:cntrl:]] ]] && builtin printf -v qor_char '%%%02X' "'$qor_char"
    REPLY+="$qor_char"
  done
}

__qor_report_edit_line() {
  [[ -n "$__qor_prompt_token" ]] && (( \${#READLINE_LINE} <= ${MAX_REPORTED_LINE_CHARS} )) || return 0
  local REPLY
  __qor_encode "$READLINE_LINE"
  builtin printf '\\e]133;E;Line=%s;B=%s;%s\\a' "$REPLY" "$__qor_prompt_token" "$__qor_nonce"
}
__qor_edit_handler="$(declare -f __qor_report_edit_line)"

# Runs before the user's own prompt commands, and leaves them the status that they may want to show.
__qor_keep_status() {
  __qor_status=$?
  return "$__qor_status"
}

__qor_last_line() {
  HISTTIMEFORMAT= builtin history 1
}

__qor_precmd() {
  local qor_keys=emacs qor_paste=0 qor_not_found=0 qor_edit=0 qor_variables REPLY
  builtin printf '\\e]133;D;%s;%s\\a' "$__qor_status" "$__qor_nonce"
  declare -F command_not_found_handle >/dev/null && qor_not_found=1
  shopt -qo vi && qor_keys=vi
  qor_variables="$(bind -v 2>/dev/null)"
  [[ "$qor_variables" == *'enable-bracketed-paste on'* ]] && qor_paste=1
  if [[ "$qor_keys" == emacs && "$(bind -X 2>/dev/null)" == *'"\\C-x\\C-v"'*__qor_report_edit_line* &&
    "$(declare -f __qor_report_edit_line)" == "$__qor_edit_handler" ]]; then
    qor_edit=1
  fi
  __qor_prompt_token="$(/usr/bin/od -An -N16 -tx1 /dev/urandom)"
  __qor_prompt_token="\${__qor_prompt_token//[^0-9a-f]/}"
  __qor_b=$'\\e]133;B;'"$__qor_prompt_token"$'\\a'
  __qor_history="$(__qor_last_line)"
  # A prompt that is drawn anew each time has lost both.
  [[ "$PS1" == *'\${__qor_b}'* ]] || PS1+='\\[\${__qor_b}\\]'
  [[ "$PS0" == *__qor_preexec* ]] || PS0+='$(__qor_preexec)'
  __qor_encode "$PWD"
  builtin printf '\\e]133;P;Cwd=%s;Keys=%s;Paste=%s;NotFound=%s;Edit=%s;B=%s;Pid=%s;%s\\a\\e]133;A;%s\\a' \\
    "$REPLY" "$qor_keys" "$qor_paste" "$qor_not_found" "$qor_edit" "$__qor_prompt_token" "$$" "$__qor_nonce" "$__qor_nonce"
}

# The history knows the line that was entered, unless the user keeps it out of there: then the host reads it from what
# the shell has drawn.
__qor_preexec() {
  local qor_line REPLY
  qor_line="$(__qor_last_line)"
  if [[ "$qor_line" != "$__qor_history" && "$qor_line" =~ ^[[:space:]]*[0-9]+[*]?[[:space:]]+(.*)$ ]]; then
    __qor_encode "\${BASH_REMATCH[1]:0:${MAX_REPORTED_LINE_CHARS}}"
    builtin printf '\\e]133;C;cmdline_url=%s;%s\\a' "$REPLY" "$__qor_nonce"
  else
    builtin printf '\\e]133;C;%s\\a' "$__qor_nonce"
  fi
}

bind -x '"\\C-x\\C-v": __qor_report_edit_line' 2>/dev/null
shopt -s promptvars
if (( BASH_VERSINFO[0] * 100 + BASH_VERSINFO[1] >= 501 )); then
  PROMPT_COMMAND=(__qor_keep_status "\${PROMPT_COMMAND[@]}" __qor_precmd)
else
  PROMPT_COMMAND="__qor_keep_status\${PROMPT_COMMAND:+$'\\n'}$PROMPT_COMMAND"$'\\n'__qor_precmd
fi
`;
