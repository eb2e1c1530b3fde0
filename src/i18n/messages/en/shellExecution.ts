/**
 * Describes the shell environment to the agent, which is why the sentences speak of "the user" in
 * the third person and name the executionMode argument. Several are alternatives for one fact: a
 * temporary or own home folder, isolated or host logins, known or unspecified confinement. A
 * missing sandbox likewise has two: sandboxUnavailable says that commands run without it,
 * sandboxUnavailableAsk that each waits for the user's permission. The pipeline note holds because
 * bash reports the last command's status: "false | true" yields 0, but 1 once pipefail is set.
 */
export default {
  'shellExecution.blocked': 'Shell commands cannot run at present: the sandbox that is active cannot contain them.',
  'shellExecution.sandboxUnavailable': 'The sandbox was asked for but is not available, so commands run without it.',
  'shellExecution.sandboxUnavailableAsk':
    'The sandbox was asked for but is not available. Each command runs without it, and only after the user allows it.',
  'shellExecution.boundaryUnverifiedAsk':
    'No sandbox contains your commands. Each one runs only after the user allows it.',
  'shellExecution.location': "Commands run on the user's own computer ({platform}).",
  'shellExecution.temporaryHome':
    "The home folder is a temporary one: what you write there is gone afterwards, and the user's settings are not in it.",
  'shellExecution.hostHome': "The home folder is the user's own.",
  'shellExecution.isolatedAuthentication': "The user's logins and keys cannot be reached from there.",
  'shellExecution.hostAuthentication':
    'Programs use the logins and keys that the user set up. Use them only for what the user asked for.',
  'shellExecution.currentUser': 'Commands run as the current user, not as an administrator.',
  'shellExecution.confinementUnspecified': 'It is not known what the system keeps commands from reaching.',
  'shellExecution.confinement': 'Confined by the system: files {filesystem}, processes {process}, network {network}.',
  'shellExecution.defaultRoute': 'Leave executionMode out unless a command needs more than this environment gives.',
  'shellExecution.mxcBashUnavailable': 'The bash tool does not work in this sandbox. Use powershell.',
  'shellExecution.hostRequest':
    'When a command cannot work here, repeat it with executionMode "host" and a justification. The user decides about it.',
  'shellExecution.noInteractiveApproval':
    'Nobody can be asked to allow a command outside this environment. If one cannot work here, say so.',
  'shellExecution.pipelineStatus':
    'The exit status of a pipeline is that of its last command. Set pipefail when an earlier failure matters.',
};
