/**
 * Labels an announcement banner; {count} tells how many more there are.
 */
export default {
  'marketplaceAnnouncementBanner.moreCount': '{count} more',
  'marketplaceAnnouncementBanner.dismissAriaLabel': 'Close this announcement',
};
