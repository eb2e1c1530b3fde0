/*
 * Tests the banners together with the notice history they report to, and the choice of which model
 * notice is due. Rendering goes through `within`, with a real NoticeCenter or with none, where the
 * difference matters. Callbacks write into arrays, so that the order of the calls can be checked
 * at the end.
 */
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import type { ReactNode } from 'react';
import type { Announcement } from '../../../shared/announcement.ts';
import { DEFAULT_SETTINGS } from '../../../shared/app-settings.ts';
import { WindowServicesContext } from '../shell/window-services.ts';
import { modelProspects } from './app-banners.tsx';
import { MarketplaceAnnouncementBanner } from './marketplace-announcement-banner.tsx';
import { DeprecatedModelNotice, RetiredProviderNotice } from './model-notices.tsx';
import { NoticeCenter } from './notice-center.ts';
import { type BannerContent, useNoticeBanner } from './use-notice-banner.ts';

// Without it, banners of an earlier test would stay in the document and getByTestId would find
// more than one.
afterEach(cleanup);

/**
 * Puts the hook's answer on the page and nothing else, so the first test deals with the hook apart
 * from any real banner.
 */
function Banner({ content }: { content: BannerContent | undefined }) {
  return <p>{useNoticeBanner('banner:b', content) ? 'announced' : 'alone'}</p>;
}
/**
 * Without a center the services are empty, as in a window that keeps no history.
 */
const within = (center: NoticeCenter | undefined, children: ReactNode) => (
  <WindowServicesContext value={center ? { noticeCenter: center } : {}}>{children}</WindowServicesContext>
);

test('the buttons of a banner work from the history, as long as it still offers them', () => {
  const center = new NoticeCenter();
  const done: string[] = [];
  // Each call makes new closures, even for the same labels, so the rerenders below always bring
  // new content.
  const offer = (message: string, ...labels: string[]): BannerContent => ({
    severity: 'info',
    message,
    actions: labels.map((label) => ({ label, run: () => done.push(label) })),
  });
  // Looks the record up anew each time. Records kept in variables, such as `first` and `stale`,
  // show what an older reader would still hold.
  const record = () => center.getSnapshot().find(({ id }) => id === 'banner:b')!;
  const view = render(within(center, <Banner content={offer('one', 'Fix')} />));
  const first = record();
  first.actions![0]!.run();

  view.rerender(within(center, <Banner content={offer('one', 'Fix', 'Skip')} />));
  // Same message, one more button: the announcementId stays, so nothing is announced again, yet
  // the new button works from the history.
  assert.equal(record().announcementId, first.announcementId, 'other buttons are no news');
  record().actions![1]!.run();
  // Kept from before the message changes, to press its button afterwards.
  const stale = record();

  view.rerender(within(center, <Banner content={offer('two', 'Fix')} />));
  assert.ok(record().announcementId > first.announcementId);
  // The older record's "Fix" does nothing although the new banner offers a "Fix" too, so `done`
  // still holds just the two earlier entries.
  stale.actions![0]!.run();
  assert.deepEqual(done, ['Fix', 'Skip']);

  // With its content gone the record stays in the history with its last message, but without
  // buttons.
  view.rerender(within(center, <Banner content={undefined} />));
  assert.deepEqual([record().message, record().actions], ['two', []]);
  view.unmount();
});

const announcement = (id: number, more: Partial<Announcement> = {}): Announcement => ({
  id,
  title: `Title ${id}`,
  body: 'Body',
  level: 'info',
  createdAt: '',
  startsAt: null,
  endsAt: null,
  actions: [],
  ...more,
});

test('announcements come one by one, and speak for themselves only where no history does', async () => {
  const user = userEvent.setup();
  const target = { kind: 'url' as const, url: 'https://example.org' };
  // The critical one stands first and is the one shown; the other two only add to the count.
  const announcements = [
    announcement(3, { level: 'critical', actions: [{ label: 'Read', target }] }),
    announcement(2),
    announcement(1),
  ];
  // Takes both dismissed ids and followed targets, so one array shows the order of all three
  // clicks.
  const heard: unknown[] = [];
  const banner = (
    <MarketplaceAnnouncementBanner
      announcements={announcements}
      onDismiss={(id) => heard.push(id)}
      onAction={(to) => heard.push(to)}
    />
  );
  const center = new NoticeCenter();
  // First without a history, where a critical announcement must carry the alert role itself; the
  // rerender with a center takes the role away.
  const view = render(within(undefined, banner));
  assert.equal(screen.getByTestId('marketplace-announcement-banner').getAttribute('role'), 'alert');
  view.rerender(within(center, banner));
  assert.equal(screen.getByTestId('marketplace-announcement-banner').getAttribute('role'), null);
  assert.equal(center.getLatest()?.severity, 'error');
  assert.equal(screen.getByTestId('marketplace-announcement-title').title, 'Title 3  ·  2 more');
  await user.click(screen.getByTestId('marketplace-announcement-action-0'));
  await user.click(screen.getByTestId('marketplace-announcement-dismiss'));
  // The action is run from the history and not by a click on the page. It still works after the
  // dismissal because onDismiss here only notes the id and leaves the announcement in place.
  act(() => center.getLatest()!.actions![0]!.run());
  assert.deepEqual(heard, [target, 3, target]);
});

test('a notice of a model goes for that model alone', async () => {
  const user = userEvent.setup();
  const notice = (model: string | undefined) => <DeprecatedModelNotice model={model} onChooseModel={() => {}} />;
  const view = render(notice('old-1'));
  await user.click(screen.getByTestId('deprecated-model-notice-dismiss'));
  assert.equal(screen.queryByTestId('deprecated-model-notice'), null);
  // The same component stays mounted, so this checks that the remembered "old-1" does not hide
  // another model.
  view.rerender(notice('old-2'));
  assert.equal(screen.getByTestId('deprecated-model-notice').dataset.deprecatedModel, 'old-2');

  const retired = (value: string | { model: string; reason: string }) => (
    <RetiredProviderNotice retiredProvider={value} onChooseProvider={() => {}} />
  );
  view.rerender(retired('copilot'));
  assert.equal(screen.getByTestId('retired-provider-notice').dataset.retiredProvider, 'copilot');
  view.rerender(retired({ model: 'old-1', reason: 'unlisted' }));
  // The provider attribute must be undefined here: the two kinds set different attributes, and
  // that of the string before must not linger.
  const { retiredModel, retiredReason, retiredProvider } = screen.getByTestId('retired-provider-notice').dataset;
  assert.deepEqual([retiredModel, retiredReason, retiredProvider], ['old-1', 'unlisted', undefined]);
});

test('a provider that has gone matters only while it would answer the chat', () => {
  const { llm, marketplace } = DEFAULT_SETTINGS;
  // Only the retired provider is added to the defaults, whose runtime has to be of the kind "api"
  // for the first assertion to hold.
  const gone = { ...llm, retiredProvider: 'copilot' };
  assert.deepEqual(modelProspects({ llm: gone, marketplace }), { retired: 'copilot' });
  // The cast allows a partial runtime; modelProspects returns on its kind before it reads anything
  // else.
  const activeChatRuntime = { kind: 'subscription', provider: 'x' } as unknown as typeof llm.activeChatRuntime;
  assert.deepEqual(modelProspects({ llm: { ...gone, activeChatRuntime }, marketplace }), {});
});
