/*
 * Joins the shell of a tab to a terminal screen in React. An effect builds one connection and one
 * screen for the mounted element: output goes from the connection to the screen, typing and size
 * changes go back. The pair is then kept in state, and the control bar, the ending notice and the
 * review layer render only once it is there. Each of them follows the connection's state through
 * its own subscription, so a state change does not need a render of the whole view.
 */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState, useSyncExternalStore } from 'react';
import type { TerminalPurpose } from '../../../shared/terminal-session.ts';
import { useCopyToClipboard } from '../hooks/use-copy-to-clipboard.ts';
import { type I18n, useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { useWindowService } from '../shell/window-services.ts';
import { TerminalReviewHost } from '../terminal-review/terminal-review-host.tsx';
import { TerminalConnection, type TerminalState } from './terminal-connection.ts';
import { TerminalControlBar } from './terminal-control-bar.tsx';
import { TerminalScreen } from './terminal-screen.ts';
import { TerminalNotice } from './terminal-notice.tsx';
import { useTerminalLook } from './use-terminal-look.ts';

export interface PtyTerminalViewProps {
  tabId: string;
  label: string;
  purpose: TerminalPurpose;
  /** Where the shell starts when none runs in the tab. */
  cwd: string | null;
  projectRoot: string | null;
  /** The user works here: keys go to the shell. */
  focused: boolean;
  onClose?: () => void;
}

/**
 * Made together and disposed together; the screen and the connection call each other through the
 * callbacks set in `open`.
 */
interface Parts {
  screen: TerminalScreen;
  connection: TerminalConnection;
}

/** The shell of a terminal tab. It must stand inside a `PtyTerminalMountGuard`: a tab has one screen. */
export function PtyTerminalView(props: PtyTerminalViewProps) {
  const { tabId, label, purpose, cwd, projectRoot, focused } = props;
  const terminals = useWindowService('terminalTabs');
  const { terminal: api } = useWindowService('api');
  const { copy } = useCopyToClipboard();
  const look = useTerminalLook();
  const place = useRef<HTMLDivElement>(null);
  const [parts, setParts] = useState<Parts>();
  // Holds the block id of the last command start. The anchors change in place and stay the same
  // object, so this number is what makes the review layer render again.
  const [revision, setRevision] = useState(0);

  // As an effect event it reads the latest props and look, yet a change of `cwd` or `look` does
  // not rebuild the screen.
  const open = useEffectEvent((element: HTMLElement): Parts => {
    const connection = new TerminalConnection({
      ...{ api, tabId, purpose, cwd, projectRoot },
      // `screen` is declared further down, which works because the connection passes on no output
      // before `start` has its answer.
      onOutput: (chunk, replayed) => screen.write(chunk, replayed),
      // Runs before any output of the session is written, so the screen already has the token when
      // the first command marks arrive.
      onSession: (session, markerToken) => {
        terminals.noteStarted(session);
        screen.begin(markerToken);
      },
    });
    const screen = new TerminalScreen(element, {
      look,
      onInput: connection.input,
      onResize: connection.resize,
      onCommandStart: setRevision,
      copy: (text) => void copy(text),
    });
    // Comes last, because the screen fits itself while it is built and its size goes into the
    // spawn request. A resize reported before this is only remembered, as no session runs yet.
    void connection.start(screen.size);
    return { screen, connection };
  });
  // Another tab or purpose needs a new pair. On cleanup the connection goes first, so that no
  // output reaches a screen that has been disposed.
  useEffect(() => {
    const opened = open(place.current!);
    setParts(opened);
    return () => {
      opened.connection[Symbol.dispose]();
      opened.screen[Symbol.dispose]();
    };
  }, [tabId, purpose]);
  useEffect(() => parts?.screen.setLook(look), [parts, look]);
  useEffect(() => {
    if (focused) parts?.screen.focus();
  }, [parts, focused]);
  // While the tab is focused, `watch` answers the cleanup that stops watching; otherwise it
  // answers undefined and there is nothing to undo.
  useEffect(() => terminals.watch(tabId, focused), [terminals, tabId, focused]);

  return (
    <div className="flex size-full flex-col" data-testid="pty-terminal" data-tab-id={tabId}>
      {parts && <TerminalControlBar connection={parts.connection} />}
      <div
        ref={place}
        role="group"
        aria-label={label}
        style={{ background: look.theme.background }}
        className="min-h-0 flex-1 overflow-hidden py-1 pl-3 [&_.xterm-viewport]:bg-transparent!"
      />
      {parts && <Ending {...props} {...parts} />}
      {parts && <Reviewed {...{ parts, revision }} />}
    </div>
  );
}

function Ending({ screen, connection, onClose }: PtyTerminalViewProps & Parts): ReactNode {
  const { t } = useI18n();
  const state = useSyncExternalStore(connection.subscribe, connection.getSnapshot);
  if (state.kind !== 'ended' && state.kind !== 'refused') return null;
  // Clears what the old shell wrote and takes the focus back from the button. The same connection
  // starts again, and after a refusal it uses the project root instead of the folder.
  const startAgain = () => {
    screen.clear();
    screen.focus();
    void connection.start(screen.size);
  };
  const text = state.kind === 'ended' ? t('terminalPane.ended', { code: state.exitCode }) : refusalText(state, t);
  return (
    <TerminalNotice text={text} isFailure={state.kind === 'refused'}>
      <Button size="sm" variant="outline" data-testid="terminal-start-again" onClick={startAgain}>
        {t('terminalPane.startAgain')}
      </Button>
      {onClose && (
        <Button size="sm" variant="ghost" data-testid="terminal-close" onClick={onClose}>
          {t('terminalPane.close')}
        </Button>
      )}
    </TerminalNotice>
  );
}

/**
 * The reason is checked before the message. A refused folder has no reason of its own here: it is
 * known only by how the message begins, so that prefix has to match the sender's wording.
 */
function refusalText({ reason, message }: Extract<TerminalState, { kind: 'refused' }>, t: I18n['t']): string {
  if (reason === 'too-many-terminals') return t('terminalPane.tooMany');
  if (reason === 'still-closing') return t('terminalPane.stillClosing');
  if (message.startsWith('terminal cwd')) return t('terminalPane.noFolder');
  return t('terminalPane.refused', { reason: message });
}

function Reviewed({ parts: { screen, connection }, revision }: { parts: Parts; revision: number }): ReactNode {
  const { terminal: api } = useWindowService('api');
  const state = useSyncExternalStore(connection.subscribe, connection.getSnapshot);
  if (state.kind !== 'running') return null;
  return <TerminalReviewHost terminalApi={api} session={state.session} revision={revision} anchors={screen.anchors} />;
}
