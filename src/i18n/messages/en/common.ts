/**
 * Holds general button labels that are not tied to one view.
 */
export default {
  'common.cancel': 'Cancel',
  'common.save': 'Save',
  'common.delete': 'Delete',
  'common.retry': 'Try again',
  'common.close': 'Close',
};
