/**
 * Titles the routine results in Korean.
 */
export default {
  'chatThumbnails.title': '루틴 결과',
};
