import { useCallback } from 'react';
import { TEST_IDS, testIdSelector } from '../kit/test-ids.ts';
import { usePane } from '../shell/panes/pane-context.ts';
import { useWindowService } from '../shell/window-services.ts';

/** Shows the chat of this pane again, ready to be written to. */
export function useGoToChat(): () => void {
  const navigation = useWindowService('viewNavigation');
  const { tile } = usePane();
  return useCallback(() => {
    navigation.handleViewSelect('home');
    // The composer can take the focus once its chat is drawn.
    requestAnimationFrame(() => tile?.querySelector<HTMLElement>(testIdSelector(TEST_IDS.composer))?.focus());
  }, [navigation, tile]);
}
