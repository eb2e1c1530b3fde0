/**
 * Words the message input: its label, the suggested reply, and the list of files and resources.
 * What Enter does depends on the entry, so there are three hints: it attaches a resource, asks for
 * the values of a template, or mentions a file. The key names in these hints must match the keys
 * that the input handles.
 */
export default {
  'composer.inputLabel': 'Message',
  'composer.attachLimitPasteBlocked': 'The image was not attached: a message can carry at most {max} attachments.',
  'composer.suggestedReplyHint': 'Suggested reply: {text}. Press Tab to use it, Escape to dismiss it.',
  'composer.resourceMentionLabel': 'Files and resources',
  'composer.resourceMentionHint': 'Enter attaches the resource',
  'composer.resourceMentionTemplateHint': 'Enter asks for the values of this template',
  'composer.fileMentionHint': 'Enter mentions the file',
  'composer.resourceMentionTemplateBadge': 'Template',
  'composer.resourceMentionNotFetched': 'Web page, not fetched',
  'composer.resourceAttachFailed': 'The resource could not be attached',
  'composer.resourceEmpty': 'The resource holds no text that could be attached.',
  'composer.resourceRateLimited': 'Too many resources were read from this server just now. Try again in a moment.',
};
