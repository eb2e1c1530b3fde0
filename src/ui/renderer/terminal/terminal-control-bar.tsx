/*
 * Shows who holds the keyboard of a running terminal and offers the actions that fit. It draws
 * nothing while control is unknown or available. A click sends an action through the connection,
 * and the bar changes when the host reports a new control state, not on the click itself.
 */
import { type ReactNode, useState, useSyncExternalStore } from 'react';
import type { TerminalControlAction } from '../../../shared/terminal-session.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import type { TerminalConnection } from './terminal-connection.ts';
import { TerminalNotice } from './terminal-notice.tsx';

/** While an agent types into the user's terminal, and until the user has handed it back. */
export function TerminalControlBar({ connection }: { connection: TerminalConnection }): ReactNode {
  const { t } = useI18n();
  const state = useSyncExternalStore(connection.subscribe, connection.getSnapshot);
  const [refusal, setRefusal] = useState<string>();
  const control = state.kind === 'running' ? state.control : undefined;
  if (!control || control.mode === 'available') return null;
  const act = (action: TerminalControlAction) => () => {
    // Success answers undefined, which clears an earlier refusal. A failed call is stored as text,
    // so that it counts as a refusal too.
    connection.control(action).then(setRefusal, () => setRefusal('stale-terminal-session'));
  };
  if (control.mode === 'taken-over') {
    // Whatever the refusal says, the user sees the same hint.
    return (
      <TerminalNotice icon="terminal" text={t(refusal ? 'terminalPane.handBackNeedsPrompt' : 'terminalPane.takenOver')}>
        <Button size="sm" variant="outline" data-testid="terminal-hand-back" onClick={act('hand-back')}>
          {t('terminalPane.handBack')}
        </Button>
      </TerminalNotice>
    );
  }
  // `typed` picks between the two sentences, and a command that is not known leaves its place
  // empty.
  const text = t(control.typed ? 'terminalPane.agentRuns' : 'terminalPane.agentTypes', {
    command: control.command ?? '',
  });
  return (
    <TerminalNotice icon="terminal" text={text}>
      <Button size="sm" variant="outline" data-testid="terminal-take-over" onClick={act('take-over')}>
        {t('terminalPane.takeOver')}
      </Button>
      <Button size="sm" variant="ghost" data-testid="terminal-stop" onClick={act('stop')}>
        {t('terminalPane.stop')}
      </Button>
    </TerminalNotice>
  );
}
