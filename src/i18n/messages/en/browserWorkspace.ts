export default {
  'browserWorkspace.title': 'Web page',
};
