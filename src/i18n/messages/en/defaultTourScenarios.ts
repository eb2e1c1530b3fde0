/**
 * Tells a first tour in six steps, each a title and a body, with shared buttons for moving on. The
 * bodies of steps 1 and 3 ask for an action, typing something and opening the command menu, "to go
 * on"; they hold only while the tour waits for just that action. Step 1 also promises that nothing
 * is sent yet. Change such a sentence together with the step's behaviour.
 */
export default {
  'defaultTourScenarios.firstBootTitle': 'A first look at Qor',
  'defaultTourScenarios.firstBootStep1Title': 'Say what you need',
  'defaultTourScenarios.firstBootStep1Body':
    'Describe a change, a question or a goal. Type something here to go on; nothing is sent yet.',
  'defaultTourScenarios.firstBootStep2Title': 'Set the terms',
  'defaultTourScenarios.firstBootStep2Body': 'Attach files here, and choose what the agent may do without asking you.',
  'defaultTourScenarios.firstBootStep3Title': 'Everything in one menu',
  'defaultTourScenarios.firstBootStep3Body': 'Commands, skills and plugins are in the command menu. Open it to go on.',
  'defaultTourScenarios.firstBootStep4Title': 'Your conversations',
  'defaultTourScenarios.firstBootStep4Body':
    'Each conversation stays with its project. Search finds what was said in any of them.',
  'defaultTourScenarios.firstBootStep5Title': 'Make it yours',
  'defaultTourScenarios.firstBootStep5Body': 'Models, permissions, shortcuts and the look of Qor are in the settings.',
  'defaultTourScenarios.firstBootStep6Title': 'Pick a model',
  'defaultTourScenarios.firstBootStep6Body':
    'Choose which model answers. You can switch at any time, also within a conversation.',
  'defaultTourScenarios.skip': 'Skip',
  'defaultTourScenarios.back': 'Back',
  'defaultTourScenarios.next': 'Next',
  'defaultTourScenarios.done': 'Done',
};
