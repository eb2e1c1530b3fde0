/*
 * Shows the first of the given announcements and counts the rest; the next one appears when the
 * caller takes the first from the list. The same text and actions go to useNoticeBanner, whose
 * answer decides whether the banner needs a role of its own.
 */
import { useMemo } from 'react';
import type { Announcement, AnnouncementTarget } from '../../../shared/announcement.ts';
import { useI18n } from '../i18n-provider.tsx';
import { MarqueeText } from '../kit/marquee-text.tsx';
import { Banner } from './banner.tsx';
import { useNoticeBanner } from './use-notice-banner.ts';

export interface MarketplaceAnnouncementBannerProps {
  announcements: readonly Announcement[];
  onDismiss: (id: number) => void;
  onAction: (target: AnnouncementTarget) => void;
}

export function MarketplaceAnnouncementBanner({
  announcements,
  onDismiss,
  onAction,
}: MarketplaceAnnouncementBannerProps) {
  const { t } = useI18n();
  const [first, ...others] = announcements;
  // Only "critical" is renamed, to "error"; other levels serve as severities as they are. Without
  // an announcement this is undefined.
  const severity = first?.level === 'critical' ? 'error' : first?.level;
  // Memoized so that the hook gets the same object until the announcement or the callback changes.
  // Undefined means there is nothing to offer.
  const content = useMemo(
    () =>
      first &&
      severity && {
        severity,
        message: `${first.title} ${first.body}`,
        actions: first.actions.map(({ label, target }) => ({
          key: JSON.stringify(target),
          label,
          run: () => onAction(target),
        })),
      },
    [first, severity, onAction],
  );
  // The id gives each announcement a record of its own. The call stands before the early return
  // because hooks must run in every render.
  const announced = useNoticeBanner(`banner:marketplace:${first?.id}`, content);
  if (!first || !severity) return null;
  const { id, title, body, level, actions } = first;
  // False for a single announcement, so the title stands alone. With three it reads like "Title 3
  // ·  2 more".
  const more = others.length > 0 && t('marketplaceAnnouncementBanner.moreCount', { count: others.length });
  // With a role as well as a record in the history, the banner could be announced twice.
  return (
    <Banner
      severity={severity}
      role={announced ? undefined : level === 'critical' ? 'alert' : 'status'}
      data-testid="marketplace-announcement-banner"
      data-level={level}
      actions={actions.map(({ label, target }, index) => ({
        key: JSON.stringify(target),
        label,
        testId: `marketplace-announcement-action-${index}`,
        onClick: () => onAction(target),
      }))}
      dismiss={{
        label: t('marketplaceAnnouncementBanner.dismissAriaLabel'),
        testId: 'marketplace-announcement-dismiss',
        onClick: () => onDismiss(id),
      }}
    >
      <div className="min-w-0 flex-1 basis-48 py-1">
        <MarqueeText
          text={more ? `${title}  ·  ${more}` : title}
          className="font-medium"
          data-testid="marketplace-announcement-title"
        />
        <MarqueeText text={body} data-testid="marketplace-announcement-body" />
      </div>
    </Banner>
  );
}
