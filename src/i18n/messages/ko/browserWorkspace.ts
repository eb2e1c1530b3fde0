export default {
  'browserWorkspace.title': '웹 페이지',
};
