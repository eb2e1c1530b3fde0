/*
 * Renders the project home with plain props, once for all projects and once for a single one, and
 * checks what it lists and which callbacks its buttons reach.
 */
import { cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { ProjectHome, type ProjectHomeProps } from './project-home.tsx';

afterEach(cleanup);

const project = (name: string) => ({ projectRoot: `/work/${name}`, projectName: name, isDefault: false });
const projects = ['a', 'b', 'c'].map(project);
/**
 * The root ends in a slash while that of project b does not; the surface must still be counted as
 * b's.
 */
const surface = { tabId: 't1', label: 'Terminal 1', projectRoot: '/work/b/', icon: 'terminal' as const };

/**
 * Renders with defaults that a test can override. Both callbacks write into one array, so it shows
 * the order of the clicks as well as their arguments.
 */
function show(props: Partial<ProjectHomeProps>) {
  const opened: string[] = [];
  const open = (place: string) => opened.push(place);
  const named = ({ projectName }: { projectName: string }) => projectName.toUpperCase();
  // Of the two linked views this window has only memory, so the button for the work board must be
  // missing.
  const handlers = { onOpenSurface: open, onOpenView: open, hasView: (view: string) => view === 'memory' };
  render(<ProjectHome {...{ projects, ...handlers }} projectName={named} surfaces={[surface]} {...props} />);
  return { opened, surfaces: within(screen.getByTestId('project-home-surfaces')) };
}

test('the home of all projects names only those that have something open', () => {
  const { surfaces, opened } = show({});
  assert.deepEqual(
    surfaces.getAllByRole('heading').map(({ textContent }) => textContent),
    ['Open (1)', 'B'],
  );
  // getByRole throws on more than one match, so this also proves that a single surface is listed.
  fireEvent.click(surfaces.getByRole('button'));
  fireEvent.click(screen.getByTestId('project-home-open-memory'));
  assert.deepEqual(opened, ['t1', 'memory']);
  assert.equal(screen.queryByTestId('project-home-open-work-board'), null, 'this window has no such view');
  assert.equal(screen.getByTestId('project-home-path').textContent, 'Projects: 3');
});

test('a project shows what is its own, or that nothing is open', () => {
  // Project a has no surface, as the only one belongs to b, so the text for an empty project must
  // appear.
  const { surfaces } = show({ project: projects[0]! });
  assert.equal(screen.getByTestId('project-home-title').textContent, 'A');
  assert.match(surfaces.getByText(/Nothing/).textContent, /Nothing of this project is open/);
});
