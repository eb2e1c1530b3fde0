/**
 * Tells the user what was found wrong with the access or content of the application's folder, and
 * what became of it. The texts mark different states: repaired or reset means that it is already
 * dealt with, pending waits for the user's review, and refused lasts until access is repaired.
 * secretsDamaged is about a broken key file, while secretsLocked is about the protection that
 * cannot be opened, so their remedies differ. Unreadable files are said to be left as they are,
 * and {path} shows where to find them. The Title entries are short headings for longer notices.
 */
export default {
  'homePrivacy.rootRepaired': 'Other accounts could open your Qor folder. Now only you can.',
  'homePrivacy.boundaryRepaired':
    'Other accounts could change a protected folder of Qor. Its access was repaired; please check its content in the settings.',
  'homePrivacy.boundaryRepairedTitle': 'Folder access repaired',
  'homePrivacy.runtimeReset':
    'Other accounts could change the programs that Qor runs. They were removed and will be installed again.',
  'homePrivacy.configurationPreserved':
    'A settings file from an earlier version was not taken over. It was kept as {file} at {path}.',
  'homePrivacy.configurationPreservedTitle': 'Earlier settings kept',
  'homePrivacy.configurationRecovery':
    'Qor could not finish a change to its folder, so the files in it are not used. Move {folder} aside, start Qor again, and copy back what you miss.',
  'homePrivacy.contentPending':
    'Files in your Qor folder were changed from outside. They are not used until you review them in the settings.',
  'homePrivacy.contentPendingTitle': 'Files are waiting for your review',
  'homePrivacy.contentRefused':
    'Other accounts can change your Qor folder, so the files in it are not used until its access is repaired.',
  'homePrivacy.secretsDamaged':
    'The file with your API keys is damaged and was left as it is: {path}. Restore it, or move it away and enter your keys again.',
  'homePrivacy.secretsLocked':
    'What protects your API keys cannot be opened. Unlock your keyring, or restore the files in {path}, then start Qor again.',
  'homePrivacy.secretsUnreadableTitle': 'Your API keys cannot be read',
  'homePrivacy.settingsUnreadable':
    'Your settings file is damaged and was left as it is: {path}. Until it is repaired or restored, the defaults hold and no change is saved.',
  'homePrivacy.settingsUnreadableTitle': 'Your settings cannot be read',
};
