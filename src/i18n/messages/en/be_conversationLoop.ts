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
  'be_conversationLoop.tooManyResources': 'A message can carry at most {max} resources of MCP servers.',
};
