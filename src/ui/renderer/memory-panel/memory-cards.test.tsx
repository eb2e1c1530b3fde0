/*
 * Renders the cards and the usage history of the memory panel and checks the text and state that
 * the user would meet. The note cards run through a table around the idle limit, the conversation
 * card through a failed and then a successful opening, and the history through three uses on two
 * days.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { MemoryNoteCard } from './memory-note-card.tsx';
import { MemorySessionCard } from './memory-session-card.tsx';
import { MemoryUsageHistory } from './memory-usage-history.tsx';

afterEach(cleanup);

/**
 * The times are counted back from now, so the cases do not age. `ago(29, 23)` lies one hour short
 * of 30 days.
 */
const ago = (days: number, hours = 0) => new Date(Date.now() - days * 86_400_000 - hours * 3_600_000).toISOString();
const note = { id: 'n1', filename: 'a.md', title: 'Locks', content: '# Locks\n\nThey expire.', updatedAt: ago(90) };

// The first two rows stand on both sides of the 30-day limit. The `$` in the idle row also checks
// that no use count follows. The last row has no summary and stays not idle, although the file is
// 90 days old.
for (const [name, card, idle, text] of [
  ['used a day short of the limit', { lastUsedAt: ago(29, 23) }, 'false', /Learned in “Trip”Used 3×/],
  ['not used for too long', { lastUsedAt: ago(30) }, 'true', /Not used for 30 days · Learned in “Trip”$/],
  ['never used, but new', { createdAt: ago(2) }, 'false', /Used 3×/],
  ['a file of the user', undefined, 'false', /They expire\.$/],
] as const) {
  test(`a note card: ${name}`, () => {
    const summary = card && {
      ...{ id: 'n1', useCount: 3, origin: { status: 'recorded', sessionId: 's1', title: 'Trip' } as const },
      ...card,
    };
    // A file of the user is told apart by its missing id, so the id is taken out for that row.
    const { id: _, ...file } = note;
    render(<MemoryNoteCard note={card ? note : file} summary={summary} selected={false} onSelect={() => {}} />);
    const button = screen.getByRole('button', { pressed: false });
    assert.equal(button.dataset.idle, idle);
    assert.match(button.textContent, text);
  });
}

test('a conversation that is gone says so and shows all that was found of it', async () => {
  const session = { sessionId: 'abcdefghij', timestamp: ago(1), matchedMessage: 'the lock expired' };
  let answer = Promise.withResolvers<boolean>();
  render(<MemorySessionCard session={session} onOpenSession={() => answer.promise} />);
  const card = screen.getByRole('button', { name: 'Conversation “Conversation abcdefgh”' });
  // The click takes the promise that is current at that moment. It is then resolved, and a fresh
  // one is laid ready for the next click.
  const settle = (isOpen: boolean) =>
    act(async () => {
      fireEvent.click(card);
      answer.resolve(isOpen);
      answer = Promise.withResolvers();
    });
  await settle(false);
  assert.match(card.textContent, /Could not be opened/);
  // The last element holds the matched message, which wraps in full instead of being cut once the
  // opening has failed.
  assert.match(card.lastElementChild!.className, /whitespace-pre-wrap/);
  await settle(true);
  assert.match(card.textContent, /Click to open/);
});

test('uses of one day stand under one date', () => {
  const at = (time: string) => ({ at: `2026-05-${time}`, sessionId: 's1', via: 'read' as const });
  const opened: unknown[][] = [];
  // The times have no zone, so a `Date` reads them as local time and the headings are the same on
  // every machine. The second button is the use at 09:05, the one with a message to open at.
  const uses = [at('04T12:30:00'), { ...at('04T09:05:00'), anchorMessageId: 'm1' }, at('03T09:00:00')];
  render(<MemoryUsageHistory uses={uses} canOpen openAt={(...place) => opened.push(place)} />);
  assert.deepEqual(
    screen.getAllByRole('heading').map(({ textContent }) => textContent),
    ['May 4, 2026', 'May 3, 2026'],
  );
  fireEvent.click(screen.getAllByRole('button')[1]!);
  assert.deepEqual(opened, [['s1', 'm1']]);
});
