/**
 * Titles the thumbnails as results of routines.
 */
export default {
  'chatThumbnails.title': 'Results of routines',
};
