/**
 * Labels the announcement banner; a {count} of 2 gives "2개 더".
 */
export default {
  'marketplaceAnnouncementBanner.moreCount': '{count}개 더',
  'marketplaceAnnouncementBanner.dismissAriaLabel': '이 공지 닫기',
};
