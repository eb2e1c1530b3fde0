/*
 * Puts notice texts into two live regions, a polite one and an assertive one for errors.
 * `WindowNoticeAnnouncer` feeds them from the notice center and acknowledges after each new notice
 * has been drawn, which closes the group of texts spoken together.
 */
import { useEffect, useSyncExternalStore } from 'react';
import { useWindowService } from '../shell/window-services.ts';
import type { NoticeSeverity } from './notice.ts';

export interface Announced {
  id: string;
  announcementId?: number;
  severity: NoticeSeverity;
  message: string;
}

export interface NoticeLiveRegionsProps {
  toast: Announced | null;
  /** Without it an error is taken from `toast`. */
  errorToast?: Announced | null;
}

/** Speaks notices to a screen reader. A text that comes again is spoken again. */
export function NoticeLiveRegions({ toast, errorToast }: NoticeLiveRegionsProps) {
  // An error never goes to the polite region, even when `errorToast` is given.
  const polite = toast?.severity === 'error' ? null : toast;
  // Null and undefined differ here: null says that there is no error, undefined lets `toast` serve
  // as one.
  const error = errorToast === undefined && toast?.severity === 'error' ? toast : errorToast;
  // Both regions stay in the page while empty, since screen readers report changes within a region
  // they already know.
  return (
    <div className="sr-only">
      <div role="status" aria-atomic="true" data-testid="notice-live-polite">
        {polite && <Message notice={polite} />}
      </div>
      <div role="alert" aria-atomic="true" data-testid="notice-live-assertive">
        {error && <Message notice={error} />}
      </div>
    </div>
  );
}

/**
 * A new key makes React replace the paragraph, so an equal text is still a change to the region.
 */
const Message = ({ notice }: { notice: Announced }) => (
  <p key={notice.announcementId ?? notice.id} className="whitespace-pre-line">
    {notice.message}
  </p>
);

/** Speaks the notices of the window, those of one moment together. */
export function WindowNoticeAnnouncer() {
  const center = useWindowService('noticeCenter');
  const latest = useSyncExternalStore(center.subscribe, center.getLatest);
  const polite = useSyncExternalStore(center.subscribe, center.getLatestPolite);
  const error = useSyncExternalStore(center.subscribe, center.getLatestError);
  useEffect(() => {
    if (latest) center.acknowledgeAnnouncements(latest.announcementId);
  }, [center, latest]);
  return <NoticeLiveRegions toast={polite} errorToast={error} />;
}
