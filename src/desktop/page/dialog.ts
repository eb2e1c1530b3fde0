/*
 * Builds modal dialogs that answer through promises: a message with buttons and perhaps a text
 * field, and a chooser of folders or of a place to save under. Both give showDialog a function
 * that builds the content around a finish callback, and another that supplies the answer for a
 * cancelled dialog. Calling finish closes the overlay and resolves the promise. The chooser keeps
 * the open folder, the marked paths and a queue of listings in variables its helpers share, and it
 * waits for that queue before it answers.
 */
import type { FolderListing, MessageAnswer, MessageBox, PathQuestion } from '../link-messages.ts';
import { element, openOverlay } from './overlay.ts';

/** Asks with buttons, and with a text field where `value` is given. */
export function showMessage(box: MessageBox): Promise<MessageAnswer> {
  // Buttons are told by their index. Of three buttons, Escape answers 2 unless cancelButton says
  // otherwise.
  const { title, detail, buttons, defaultButton = 0, cancelButton = buttons.length - 1, value } = box;
  // An empty string still makes a field; only undefined leaves it out.
  const field = value === undefined ? undefined : element('input', { value });
  return showDialog<MessageAnswer>(
    '',
    (finish) => [
      element('h2', {}, title),
      detail !== undefined && element('p', {}, detail),
      field,
      buttonRow(buttons, defaultButton, (button) => finish({ button, value: field?.value })),
    ],
    () => ({ button: cancelButton }),
  );
}

/** Chooses folders, or a place and name to save under. The main process lists what is in a folder. */
export function choosePath(
  question: PathQuestion,
  list: (folder: string) => Promise<FolderListing>,
): Promise<string[]> {
  const { texts, saveAs } = question;
  const chosen = new Set<string>();
  const where = element('input', { ariaLabel: texts.folder });
  const name = saveAs === undefined ? undefined : element('input', { value: saveAs, ariaLabel: texts.name });
  const rows = element('div', { className: 'list', role: 'listbox' });
  const failure = element('p', { className: 'quiet', role: 'status' });
  let current: FolderListing | undefined;
  let opened = Promise.resolve();

  const open = (folder: string): void => {
    // Each listing waits for the one before it, so folders show in the order they were asked for
    // and a slow one cannot replace a later one.
    opened = opened.then(async () => show(await list(folder)));
  };
  const show = (listing: FolderListing): void => {
    failure.textContent = listing.error ?? '';
    if (listing.error !== undefined) return; // it stays where it is
    current = listing;
    // The marks belong to the folder being left. Kept, they would go into the answer although
    // their rows are gone.
    chosen.clear();
    where.value = listing.path;
    rows.replaceChildren(...listing.entries.map((entry) => entryRow(entry)));
    rows.scrollTop = 0;
  };

  const entryRow = ({ name: label, path, isFolder }: FolderListing['entries'][number]): HTMLElement => {
    // Files can be pressed only when saving, where a press copies their name into the field. When
    // folders are chosen they are there to be seen.
    const row = element('button', { className: 'row', role: 'option', disabled: !isFolder && !name });
    row.append(
      element('span', { className: 'mark' }, isFolder ? '▸' : ''),
      element('span', { className: 'label' }, label),
    );
    row.addEventListener('click', () => {
      if (name && !isFolder) name.value = label;
      if (name || !isFolder) return;
      // Read before the set is cleared, so that pressing the one marked row takes its mark away.
      // With A marked, a press on A gives false, the set ends empty, and the answer falls back to
      // the open folder.
      const isChosen = !chosen.has(path);
      if (!question.multiple) {
        chosen.clear();
        for (const other of rows.querySelectorAll('.row')) other.ariaSelected = 'false';
      }
      if (isChosen) chosen.add(path);
      else chosen.delete(path);
      row.ariaSelected = String(isChosen);
    });
    row.addEventListener('dblclick', () => isFolder && open(path));
    return row;
  };

  const answer = async (): Promise<string[]> => {
    await opened; // whoever is quicker than the disk means the folder that is about to show
    if (!current) return [];
    // The listing's join is put before the name as it stands, with nothing between them. A blank
    // name gives an empty list, which keeps the dialog open.
    if (name) return name.value.trim() ? [current.join + name.value.trim()] : [];
    return chosen.size ? [...chosen] : [current.path]; // nothing marked means the folder that is open
  };

  open(question.startIn);
  where.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter') return;
    // The dialog's own Enter handler looks at defaultPrevented. Without this, Enter in the folder
    // field would also press the main button.
    event.preventDefault();
    open(where.value);
  });
  return showDialog<string[]>(
    'wide',
    (finish) => {
      const up = element('button', { className: 'tool', type: 'button', ariaLabel: texts.up }, '↑');
      // Before the first listing has arrived there is no parent to go to, and the press does
      // nothing.
      up.addEventListener('click', () => current && open(current.parent));
      const bar = element('div', {}, up, where);
      bar.style.cssText = 'display: flex; gap: 0.5rem';
      return [
        element('h2', {}, question.title),
        question.message !== undefined && element('p', {}, question.message),
        bar,
        rows,
        failure,
        name,
        buttonRow([texts.cancel, texts.choose], 1, async (button) => {
          const paths = button === 1 ? await answer() : [];
          // Choosing with an empty answer leaves the dialog open, while cancelling finishes with
          // an empty list.
          if (button === 0 || paths.length) finish(paths);
        }),
      ];
    },
    () => [],
  );
}

function buttonRow(labels: string[], main: number, press: (button: number) => void): HTMLElement {
  const buttons = labels.map((label, at) => {
    // The class main is how showDialog finds the button that Enter presses from a text field.
    const button = element(
      'button',
      { className: at === main ? 'main' : '', type: 'button', autofocus: at === main },
      label,
    );
    button.addEventListener('click', () => press(at));
    return button;
  });
  return element('div', { className: 'buttons' }, ...buttons);
}

function showDialog<T>(
  className: string,
  content: (finish: (answer: T) => void) => (Node | false | undefined)[],
  cancelled: () => T,
): Promise<T> {
  const overlay = openOverlay();
  return new Promise((resolve) => {
    const finish = (answer: T) => {
      overlay.close();
      resolve(answer);
    };
    const dialog = element('dialog', { className: `panel ${className}` }, ...content(finish));
    dialog.addEventListener('cancel', (event) => {
      // Closing is left to finish, so that Escape also removes the overlay and settles the
      // promise.
      event.preventDefault();
      finish(cancelled());
    });
    dialog.addEventListener('keydown', (event) => {
      // A focused button answers Enter by itself, so the main button is pressed only for Enter in
      // a field.
      const field = event.target instanceof HTMLInputElement && !event.defaultPrevented;
      if (event.key === 'Enter' && field) dialog.querySelector<HTMLElement>('button.main')?.click();
      event.stopPropagation(); // the page's shortcuts rest meanwhile
    });
    // A dialog has to be in the document before showModal, which throws otherwise.
    overlay.root.append(dialog);
    dialog.showModal();
  });
}
