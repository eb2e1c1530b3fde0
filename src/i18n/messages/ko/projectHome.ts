/**
 * Words the project page. noOpenSurfaces speaks of one project, while noOpenSurfacesAll drops that
 * limit for the wider view.
 */
export default {
  'projectHome.allProjectsCount': '프로젝트 {count}개',
  'projectHome.linksLabel': '이 프로젝트의 다른 보기',
  'projectHome.openSurfaces': '열려 있음 ({count})',
  'projectHome.noOpenSurfaces':
    '이 프로젝트에서 열려 있는 항목이 없습니다. 터미널, 웹 페이지, 폴더를 열면 여기에 표시됩니다.',
  'projectHome.noOpenSurfacesAll': '열려 있는 항목이 없습니다. 터미널, 웹 페이지, 폴더를 열면 여기에 표시됩니다.',
  'projectHome.workApprovalsLabel': '승인을 기다리는 작업',
};
