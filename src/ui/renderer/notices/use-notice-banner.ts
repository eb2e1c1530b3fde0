import { use, useEffect, useRef } from 'react';
import { WindowServicesContext } from '../shell/window-services.ts';
import type { Notice, NoticeAction, NoticeSeverity } from './notice.ts';
import type { NoticeCenter } from './notice-center.ts';

export interface BannerContent {
  severity: NoticeSeverity;
  message: string;
  actions: readonly NoticeAction[];
}

interface Saved {
  center: NoticeCenter;
  id: string;
  records: readonly Notice[];
}

/**
 * Keeps a banner in the history of notices, with its buttons. True when the history announces it: then the banner itself
 * must be silent, or a screen reader would say it twice.
 */
export function useNoticeBanner(id: string, content: BannerContent | undefined): boolean {
  const center = use(WindowServicesContext).noticeCenter;
  const current = useRef<BannerContent>(undefined);
  const registered = useRef<string>(undefined);
  const saved = useRef<Saved>(undefined);

  useEffect(
    () => () => {
      current.current = undefined;
      if (!center) return;
      const records = center.getSnapshot();
      if (records.some((record) => record.id === id)) saved.current = { center, id, records };
      center.hideBanner(id);
    },
    [center, id],
  );

  useEffect(() => {
    current.current = content;
    if (!center || !content) {
      registered.current = undefined;
      saved.current = undefined;
      center?.hideBanner(id);
      return;
    }
    const { severity, message } = content;
    const signature = JSON.stringify([id, message, severity]);
    // The history may still show what the banner offered a moment ago; only what it offers now is done.
    const run = (index: number, offered: string) => {
      const action = current.current?.actions[index];
      const isOffered = registered.current === signature && action && nameOf(action) === offered && !action.disabled;
      if (isOffered) action.run();
    };
    const actions = content.actions.map((action, index) => ({
      ...action,
      run: () => run(index, nameOf(action)),
    }));
    if (registered.current === signature) {
      const { current: copy } = saved;
      if (copy?.center === center && copy.id === id) center.restoreBanner(id, copy.records);
      center.updateActions(id, actions);
    } else {
      center.upsertBanner(id, { severity, message, actions });
      registered.current = signature;
    }
    saved.current = undefined;
  }, [center, id, content]);

  return Boolean(center && content);
}

const nameOf = ({ key, label }: NoticeAction): string => key ?? label;
