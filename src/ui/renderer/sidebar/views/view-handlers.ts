import type { MouseEvent } from 'react';
import { useWindowService } from '../../shell/window-services.ts';

interface RowOptions {
  after?: () => void;
  /** False for what is no view of its own. */
  newPane?: boolean;
}

export type ViewHandlers = Record<'onClick' | 'onAuxClick', (event: MouseEvent) => void>;

/** What a click on the name of a view does: with the middle button or Alt, the view gets a pane of its own. */
export function useViewHandlers(): (viewKey: string, options?: RowOptions) => ViewHandlers {
  const navigation = useWindowService('viewNavigation');
  const conversations = useWindowService('conversationActions');
  return (viewKey, { after, newPane = true } = {}) => {
    const open = (event: MouseEvent) => {
      const beside = newPane && (event.altKey || event.button === 1);
      if (!beside || conversations.besideFocused({ view: 'home' })) navigation.handleViewSelect(viewKey);
      after?.();
    };
    return {
      onClick: open,
      onAuxClick: (event) => {
        if (event.button === 1) open(event);
      },
    };
  };
}
