/**
 * Words the message composer in Korean: attachments, suggested replies and the file and resource
 * picker. Enter does different things by entry type, so there are separate hints for attaching a
 * resource, filling in template values and mentioning a file.
 */
export default {
  'composer.inputLabel': '메시지',
  'composer.attachLimitPasteBlocked':
    '이미지를 첨부하지 않았습니다. 메시지 하나에는 첨부 항목을 최대 {max}개까지 넣을 수 있습니다.',
  'composer.suggestedReplyHint': '추천 답장: {text}. Tab을 누르면 입력되고 Esc를 누르면 사라집니다.',
  'composer.resourceMentionLabel': '파일과 리소스',
  'composer.resourceMentionHint': 'Enter를 누르면 리소스를 첨부합니다',
  'composer.resourceMentionTemplateHint': 'Enter를 누르면 템플릿 값을 입력합니다',
  'composer.fileMentionHint': 'Enter를 누르면 파일을 언급합니다',
  'composer.resourceMentionTemplateBadge': '템플릿',
  'composer.resourceMentionNotFetched': '웹 페이지는 가져오지 않음',
  'composer.resourceAttachFailed': '리소스를 첨부하지 못했습니다',
  'composer.resourceEmpty': '첨부할 텍스트가 없는 리소스입니다.',
  'composer.resourceRateLimited': '이 서버에서 리소스를 너무 자주 읽었습니다. 잠시 후 다시 시도해 주세요.',
};
