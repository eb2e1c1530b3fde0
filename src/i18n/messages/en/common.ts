export default {
  'common.cancel': 'Cancel',
  'common.save': 'Save',
  'common.delete': 'Delete',
};
