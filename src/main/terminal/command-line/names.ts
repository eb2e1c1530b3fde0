// What a command line must leave alone in an interactive shell: its settings, and what would print its inside, where the
// secret of the terminal's reports lies too.
const names = (text: string): ReadonlySet<string> => new Set(text.trim().split(/\s+/));

/** To set one of these changes how the shell behaves from then on. */
export const STATE_VARIABLE_NAMES =
  /^(?:PATH|path|IFS|HOME|SHELL|PS[0-4]|PROMPT\w*|RPROMPT2?|RPS[12]|psvar|ZDOTDIR|ENV|HIST\w*|SAVEHIST|FPATH|fpath|CDPATH|cdpath|MODULE_PATH|module_path|LD_\w+|DYLD_\w+|OPTIND|TERM|TMOUT|PWD|OLDPWD|SHELLOPTS|BASHOPTS|BASH_ENV|POSIXLY_CORRECT|GLOBIGNORE|FIGNORE|fignore|INPUTRC|IGNOREEOF|KEYTIMEOUT|WORDCHARS|NULLCMD|READNULLCMD|zle_\w+|\w+_functions)$/;

/** To read one of these shows the inside of the shell. */
export const INTROSPECTION_VARIABLE_NAMES =
  /^(?:__qor\w*|BASH_(?!VERSION$|VERSINFO$)\w+|FUNCNAME|DIRSTACK|parameters|options|(?:dis_)?(?:functions\w*|aliases|galiases|saliases|builtins|reswords|patchars)|commands|widgets|keymaps|modules|history|historywords|job(?:states|texts|dirs)|nameddirs|userdirs|func(?:stack|trace|filetrace|sourcetrace))$/;

export const INTROSPECTION_DOLLAR_FORMS = /^\$(?:-|\{-\})/;

export const PREFIX_COMMANDS = names('command builtin');
export const DIVERGENT_COMMANDS = names(`noglob nocorrect rehash where whence which r limit unlimit sched repeat foreach
  select end help caller log coproc pushln chdir dirs`);
export const STATE_COMMANDS =
  names(`alias unalias set setopt unsetopt shopt exec exit logout return trap bind bindkey zle
  vared enable disable autoload emulate zmodload zstyle zformat zregexparse compdef compinit complete compopt hash unhash
  fc umask ulimit suspend disown function unfunction stty reset ttyctl promptinit prompt add-zsh-hook break continue shift`);
export const UNCHECKED_COMMANDS = names('eval source . let zpty zcompile zargs zsystem sysread syswrite zselect ztcp');
export const INTROSPECTION_COMMANDS = names('functions compgen history');
export const DECLARATION_COMMANDS = names('export readonly declare typeset local integer float');
export const VARIABLE_SETTING_COMMANDS = names('read printf getopts wait zparseopts');
export const NAME_OPERAND_COMMANDS = names('export readonly declare typeset local integer float unset');

export const isProtectedName = (name: string): boolean =>
  STATE_VARIABLE_NAMES.test(name) || INTROSPECTION_VARIABLE_NAMES.test(name);

/** Shells calculate what stands in brackets behind a name, so only plain names are known to be harmless. */
export const isProtectedAssignmentName = (name: string): boolean =>
  !/^[A-Za-z_]\w*$/.test(name) || isProtectedName(name);
