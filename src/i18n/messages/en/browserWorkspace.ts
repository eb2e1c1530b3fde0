/**
 * Words the prompt in which a site asks for permissions. The permission.* entries are bare nouns,
 * so they fit the {permissions} slot: "{origin} wants to use: Camera, Microphone".
 */
export default {
  'browserWorkspace.title': 'Web page',
  'browserWorkspace.permissionPrompt.title': 'Site permission',
  'browserWorkspace.permissionPrompt.message': '{origin} wants to use: {permissions}',
  'browserWorkspace.permissionPrompt.block': 'Block',
  'browserWorkspace.permissionPrompt.allowOnce': 'Allow once',
  'browserWorkspace.permission.camera': 'Camera',
  'browserWorkspace.permission.microphone': 'Microphone',
  'browserWorkspace.permission.geolocation': 'Location',
  'browserWorkspace.permission.notifications': 'Notifications',
  'browserWorkspace.permission.fullscreen': 'Full screen',
};
