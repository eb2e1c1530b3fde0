import { EDIT_LINE_LIMIT as MAX_REPORTED_LINE_CHARS, nonceLoadingLine, PREAMBLE } from './integration-parts.ts';

/**
 * What makes zsh report its prompts and commands. Without a nonce file the caller's own start-up file has set
 * `__qor_nonce` before. With one the terminal is the agent's own, where a mistyped command shall not start a search.
 */
export const ZSH_RC = (nonceFile?: string): string => `${PREAMBLE}
${nonceFile === undefined ? '' : `${nonceLoadingLine('zsh', nonceFile)}\nunfunction command_not_found_handler 2>/dev/null\n`}
setopt interactivecomments
[[ -n "$__qor_nonce" ]] || return 0

__qor_encode() {
  emulate -L zsh -o extendedglob
  REPLY="\${1//(#m)[%;[:cntrl:]]/%\${(l:2::0:)$(( [##16] #MATCH ))}}"
}

__qor_report_edit_line() {
  [[ -n "$__qor_prompt_token" ]] && (( \${#BUFFER} <= ${MAX_REPORTED_LINE_CHARS} )) || return 0
  local REPLY
  __qor_encode "$BUFFER"
  builtin printf '\\e]133;E;Line=%s;B=%s;%s\\a' "$REPLY" "$__qor_prompt_token" "$__qor_nonce"
}

zmodload zsh/parameter
__qor_edit_handler="\${functions[__qor_report_edit_line]}"

if [[ "$OSTYPE" == darwin* ]]; then
  __qor_rearm_interrupt() {
    local qor_traps
    qor_traps="$(trap)" && [[ -z "$qor_traps" ]] && trap - INT
  }
fi

__qor_precmd() {
  local qor_status=$? qor_keys=emacs qor_paste=0 qor_not_found=0 qor_edit=0 REPLY
  builtin printf '\\e]133;D;%s;%s\\a' "$qor_status" "$__qor_nonce"
  (( $+functions[command_not_found_handler] )) && qor_not_found=1
  [[ "$(bindkey -lL main)" == *vi* ]] && qor_keys=vi
  if [[ -n "\${zle_bracketed_paste[*]}" && "\${widgets[bracketed-paste]}" == builtin && "\${widgets[self-insert]}" == builtin ]]; then
    qor_paste=1
  fi
  [[ -n "$RPROMPT$RPS1" ]] && qor_paste=0
  if [[ "$qor_keys" == emacs && "$(bindkey -M main '^X^V')" == *' __qor_report_edit_line' &&
    "\${widgets[__qor_report_edit_line]}" == 'user:__qor_report_edit_line' &&
    "\${functions[__qor_report_edit_line]}" == "$__qor_edit_handler" ]]; then
    qor_edit=1
  fi
  __qor_prompt_token="$(/usr/bin/od -An -N16 -tx1 /dev/urandom)"
  __qor_prompt_token="\${__qor_prompt_token//[^0-9a-f]/}"
  __qor_b=$'\\e]133;B;'"$__qor_prompt_token"$'\\a'
  __qor_encode "$PWD"
  (( $+functions[__qor_rearm_interrupt] )) && __qor_rearm_interrupt
  builtin printf '\\e]133;P;Cwd=%s;Keys=%s;Paste=%s;NotFound=%s;Edit=%s;B=%s;Pid=%s;%s\\a\\e]133;A;%s\\a' \\
    "$REPLY" "$qor_keys" "$qor_paste" "$qor_not_found" "$qor_edit" "$__qor_prompt_token" "$$" "$__qor_nonce" "$__qor_nonce"
}

__qor_preexec() {
  local REPLY
  __qor_encode "\${1[1,${MAX_REPORTED_LINE_CHARS}]}"
  builtin printf '\\e]133;C;cmdline_url=%s;%s\\a' "$REPLY" "$__qor_nonce"
}

autoload -Uz add-zsh-hook
add-zsh-hook precmd __qor_precmd
add-zsh-hook preexec __qor_preexec
zmodload zsh/zleparameter
zle -N __qor_report_edit_line
bindkey -M main '^X^V' __qor_report_edit_line

__qor_b=''
setopt promptsubst
PS1="\${PS1:-%m%# }"'%{\${__qor_b}%}'
`;
