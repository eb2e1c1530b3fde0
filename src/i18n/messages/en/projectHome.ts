/**
 * Texts for a project's home view. The empty state has two wordings, one that speaks of this
 * project and one that names no project.
 */
export default {
  'projectHome.allProjectsCount': 'Projects: {count}',
  'projectHome.linksLabel': 'More of this project',
  'projectHome.openSurfaces': 'Open ({count})',
  'projectHome.noOpenSurfaces':
    'Nothing of this project is open. Terminals, web pages and folders that you open appear here.',
  'projectHome.noOpenSurfacesAll': 'Nothing is open. Terminals, web pages and folders that you open appear here.',
  'projectHome.workApprovalsLabel': 'Work that waits for you',
};
