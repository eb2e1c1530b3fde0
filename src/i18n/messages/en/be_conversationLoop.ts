/**
 * Covers a conversation turn from three sides: prompts and tool results for the model, replies to
 * slash commands, and notices about shortening. Tool results keep "was not run" apart from
 * "outcome is unknown"; blurring them could make the model repeat work already done or skip work
 * never begun. Some entries are fragments: the current-conversation marker begins with a space and
 * dash to follow a list entry directly. With 12 loaded and 30 deferred, the plugin text ends "12
 * tools are loaded, and 30 more can be found with tool_search." The help text lists commands by
 * hand, so it must change with them.
 */
export default {
  'be_conversationLoop.generateTextSystemPrompt':
    'You write one text on request. Answer with that text alone, without introduction or remarks.',
  'be_conversationLoop.llmProviderNotConfigured': 'No model is set up. Choose a provider and a model in the settings.',
  'be_conversationLoop.promptDenied': 'The message was not sent: {reason}',
  'be_conversationLoop.roundCapFinalizePrompt':
    'You have used all the rounds of this turn and cannot call any more tools. Tell the user now what you found and did, and what is still open.',
  'be_conversationLoop.progressNudge':
    'You have worked for {rounds} rounds without a word to the user. With your next step, say in a sentence or two what you are doing.',
  'be_conversationLoop.imageLeftOut':
    '[An image stood here. This model cannot take images; tell the user if it matters.]',
  'be_conversationLoop.invalidToolInput':
    'The call was not run: its arguments are not a valid JSON object ({reason}). They began with: {raw}',
  'be_conversationLoop.toolCallInterrupted': 'The user stopped the turn before this call had a result.',
  'be_conversationLoop.toolCallOutcomeUnknown':
    'The call ended without a result, and may have done part of its work. Check before you repeat it.',
  'be_conversationLoop.rationaleSystemPrompt':
    'You proposed an action that needs a justification before it may run. Look at the action and at what the user wrote, and answer with exactly one call of the tool you are given. Put the action forward again only if the user asked for it, and quote their words.',
  'be_conversationLoop.rationaleUnavailable':
    'The call was not run: it needs a justification, and none could be judged.',
  'be_conversationLoop.rationaleInterrupted':
    'The call was not run: the turn was stopped while its justification was judged.',
  'be_conversationLoop.rationaleDenied': 'The call was refused and was not run.',
  'be_conversationLoop.rationaleApprovalTimedOut': 'The call was not run: nobody approved it in time.',
  'be_conversationLoop.rationaleApprovalFailed': 'The call was not run: its approval could not be asked for.',
  'be_conversationLoop.rationaleHeadlessNote':
    'The call needs the approval of a person, and nobody can be asked in this run.',
  'be_conversationLoop.rationaleOutcomeUnknown':
    'The call was approved and started, but its outcome is unknown. Check what it did before you repeat it.',
  'be_conversationLoop.rationaleSiblingCancelled':
    'The call was not run, because another call of the same round had to be approved first. Repeat it if it is still needed.',
  'be_conversationLoop.pluginToolsEager': '{content} {loadedCount} tools are loaded now.',
  'be_conversationLoop.pluginToolsDeferred':
    '{content} {loadedCount} tools are loaded, and {catalogCount} more can be found with tool_search.',
  'be_conversationLoop.searchToolLoaded': '{content} {added} were added; {loadedCount} tools are loaded now.',
  'be_conversationLoop.hostExitToolResultUnknown':
    'Qor closed while this tool was running. What it did is unknown: check before you run it again.',
  'be_conversationLoop.resumeInterruptedTurnInput':
    'Your last answer was cut short. Look at what is already done, and go on from there without repeating it.',
  'be_conversationLoop.resumeInterruptedTurnDisplay': 'Go on',
  'be_conversationLoop.tooManyResources': 'A message can carry at most {max} resources of MCP servers.',
  'be_conversationLoop.nonKeyboardSlashCommandBlocked': 'Commands run only when you type them yourself.',
  'be_conversationLoop.cmdNewConversation': 'A new conversation has begun.',
  'be_conversationLoop.cmdRememberUsage': 'Write what to remember behind the command: /remember TEXT',
  'be_conversationLoop.cmdRememberSaved': 'Remembered: {title}',
  'be_conversationLoop.cmdRememberNotSaved': 'This was not saved to memory.',
  'be_conversationLoop.cmdMemoryEmpty': 'Nothing is remembered yet.',
  'be_conversationLoop.cmdSessionsEmpty': 'There are no saved conversations yet.',
  'be_conversationLoop.cmdSessionsList': 'Latest conversations (up to {max}):\n{list}',
  'be_conversationLoop.cmdSessionMarkerCurrent': ' — this conversation',
  'be_conversationLoop.cmdLoadUsage': 'Name a conversation by the start of its ID: /load ID. /sessions lists them.',
  'be_conversationLoop.cmdLoadNotFound': 'No conversation has an ID that starts with {id}.',
  'be_conversationLoop.cmdLoadSuccess': 'Conversation {id} is open, with {count} messages.',
  'be_conversationLoop.cmdLoadFailed': 'Conversation {id} could not be opened. It may be open in another pane.',
  'be_conversationLoop.cmdModelCurrent': 'Model: {model}',
  'be_conversationLoop.cmdModelUnsupported': 'This subscription chooses its model by itself.',
  'be_conversationLoop.cmdModelReset': 'Back to the model of the settings: {model}',
  'be_conversationLoop.cmdModelInvalid': 'The ID of a model has no spaces.',
  'be_conversationLoop.cmdModelUnknown': 'The provider has no model {model}.',
  'be_conversationLoop.cmdModelRetired': '{model} is no longer offered.',
  'be_conversationLoop.cmdModelUnverifiable':
    'Whether the provider has a model {model} cannot be checked, so the model was not changed.',
  'be_conversationLoop.cmdModelSetUnverifiedDeployment':
    'This conversation now uses the deployment {model}. Whether it exists shows with the next message.',
  'be_conversationLoop.cmdModelSet': 'This conversation now uses {model}.',
  'be_conversationLoop.cmdVendorInfo': 'Provider: {vendor}\nConversation: {session}\nTokens: {input} in, {output} out',
  'be_conversationLoop.cmdToolsEmpty': 'No tools are available.',
  'be_conversationLoop.cmdPermissionUnavailable': 'Permissions cannot be changed in this conversation.',
  'be_conversationLoop.cmdGoalUnavailable': 'This conversation cannot have a goal.',
  'be_conversationLoop.cmdGoalUsage': 'This conversation has no goal. Set one with /goal TEXT.',
  'be_conversationLoop.cmdGoalCurrent': 'Goal: {goal}\n{status}, round {round} of {ceiling}',
  'be_conversationLoop.cmdGoalSet': 'Goal set: {goal}\nQor works towards it for up to {ceiling} rounds, then asks you.',
  'be_conversationLoop.cmdGoalRejected': 'The goal was not set: {error}',
  'be_conversationLoop.goalStatus.running': 'Running',
  'be_conversationLoop.goalStatus.paused': 'Paused',
  'be_conversationLoop.goalStatus.complete': 'Complete',
  'be_conversationLoop.cmdHelp':
    '/new — begin a new conversation\n/sessions — list the latest conversations\n/load ID — open a conversation\n/model ID — use another model in this conversation; /model default goes back\n/vendor — show the provider and the tokens used\n/compact TOPIC — shorten the conversation and keep what matters for the topic\n/goal TEXT — let Qor work towards a goal\n/remember TEXT — save something to memory\n/memory — list what is remembered\n/tools — list the tools\n/permission — show or change permissions\n/help — show this list',
  'be_conversationLoop.cmdUnknown': 'There is no command /{command}. /help lists them.',
  'be_conversationLoop.contentTruncatedSummary': 'Long messages cut to their ends: {count}.',
  'be_conversationLoop.manualCompactAlreadyRunning': 'The conversation is being shortened already.',
  'be_conversationLoop.manualCompactNoProvider':
    'No model is set up that could summarise the conversation. Choose one in the settings.',
  'be_conversationLoop.manualCompactFailed': 'The conversation was not shortened: {message}',
  'be_conversationLoop.manualCompactNoop': 'The conversation is short enough as it is.',
  'be_conversationLoop.manualCompactSummaryTruncated': 'Long messages cut to their ends: {count}.',
  'be_conversationLoop.manualCompactSummaryForced':
    'Messages replaced by summary #{num}: {count}. Some recent ones had to go too.',
  'be_conversationLoop.manualCompactSummarySummarized': 'Messages replaced by summary #{num}: {count}.',
};
