/*
 * Draws the buttons that answer an approval and gives the surrounding card its keys. The row marks
 * its buttons with a slot attribute and keeps one of them in the tab order; the key hook finds
 * them in the DOM by that attribute, so the two work together without shared React state. A
 * letter, Escape or a click ends in the callbacks that the card passed in. A lock blocks all of
 * these answers, while a missing input blocks allowing but leaves deny open.
 */
import { type KeyboardEvent, type ReactNode, useRef, useState } from 'react';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { Icon } from '../kit/icon.tsx';
import { Kbd } from '../kit/kbd.tsx';
import { Menu, MenuContent, MenuItem, MenuSeparator, MenuTrigger } from '../kit/menu.tsx';
import { TEST_IDS } from '../kit/test-ids.ts';
import type { ApprovalOption, ApprovalOptions } from './approval-options.ts';

// The decision: deny at the left, what goes further in the middle, and the likely one at the right. One of them takes part in
// the tab order; the arrow keys lead to the others.

export interface DecisionRowProps {
  options: ApprovalOptions;
  /**
   * Replaces the default 'allow once' label.
   */
  allowLabel?: string;
  onDeny: () => void;
  /** Absent where nothing can be allowed. */
  onAllow?: (() => void) | undefined;
  onChoose: (option: ApprovalOption) => void;
  onEditRule?: () => void;
  onOpenPermanentDeny?: (() => void) | undefined;
  /** Not even the likely answer is made easy. */
  isHighRisk: boolean;
  /** Nothing can be decided now. */
  lockedReason?: string | undefined;
  /** Something that the request needs is missing. */
  incompleteReason?: string | undefined;
  /**
   * Shows the letters on the buttons; useCardKeys needs the same value, or the row would promise
   * keys that do nothing.
   */
  hasShortcuts: boolean;
  /**
   * The choice to highlight. It gives a border and no focus, and a disabled button doesn't get it.
   */
  proposed?: string | null;
}

/** In the order in which they stand. */
const SLOTS = ['deny-once', 'allow-always', 'allow-session', 'allow-once'] as const;
type Slot = (typeof SLOTS)[number];

/**
 * Must match the test id on the group below: the arrow keys work where this selector finds the
 * row.
 */
const DECISION_ROW_SELECTOR = '[data-testid="approval-decision-actions"]';

export function DecisionRow(props: DecisionRowProps) {
  const { options, onDeny, onAllow, onChoose, isHighRisk, lockedReason, incompleteReason, hasShortcuts } = props;
  const { t } = useI18n();
  // The slot that had the focus last. It starts at deny, so tabbing into a fresh card never lands
  // on an allowing button.
  const [active, setActive] = useState<Slot>('deny-once');
  const isLocked = lockedReason !== undefined;
  const canAllow = onAllow !== undefined && incompleteReason === undefined && !isLocked;
  // The session answer gets a button of its own; the options that remain go into the menu.
  const session = options.options.find(({ choice }) => choice === 'allow-session');
  const lasting = options.options.filter((option) => option !== session);
  // The menu is also offered with nothing lasting to choose, as long as there is a reason to read
  // why.
  const hasMore = onAllow !== undefined && (lasting.length > 0 || options.alwaysUnavailable !== undefined);

  // When allowing is blocked, the remembered slot may be a disabled button, which would leave the
  // row out of reach of Tab. Deny takes over until allowing is possible again.
  const tabStop = canAllow ? active : 'deny-once';
  // Gives a button its place in the row, its tab stop, its disabled state and the ids of the texts
  // that explain it.
  const slot = (choice: Slot, isDisabled: boolean, describedBy?: string) => {
    // Both reasons can hold at once: a locked card that lacks an input gets
    // 'approval-decision-locked approval-required-inputs'. Absent ones are filtered out before
    // joining.
    const description = [isLocked && 'approval-decision-locked', describedBy].filter(Boolean).join(' ');
    return {
      'data-decision-slot': SLOTS.indexOf(choice),
      tabIndex: tabStop === choice && !isDisabled ? 0 : -1,
      // Focus by mouse or arrow key moves the tab stop along, so Tab returns to the button that
      // was left.
      onFocus: () => setActive(choice),
      disabled: isDisabled,
      ...(props.proposed === choice && !isDisabled && { 'data-proposed': 'true' }),
      ...(description && { 'aria-describedby': description }),
    };
  };
  const needs = incompleteReason === undefined ? undefined : 'approval-required-inputs';

  return (
    <div
      role="group"
      aria-label={t('toolApprovalDialog.decisionsLabel')}
      data-testid="approval-decision-actions"
      className="flex flex-wrap items-center gap-2"
    >
      <Button
        {...slot('deny-once', isLocked)}
        size="sm"
        variant="outline"
        data-testid={TEST_IDS.denyButton}
        title={hasShortcuts ? t('toolApprovalDialog.shortcutD') : undefined}
        onClick={onDeny}
        className="mr-auto data-proposed:border-ring"
      >
        {t('toolApprovalDialog.decisionDeny')}
        {hasShortcuts && <Kbd>D</Kbd>}
      </Button>
      <span className="flex flex-wrap justify-end gap-2 @max-[32rem]:contents">
        {hasMore && (
          <MoreChoices
            {...props}
            lasting={lasting}
            trigger={slot('allow-always', !canAllow, options.alwaysUnavailable && 'allow-always-unavailable-reason')}
          />
        )}
        {session && onAllow && (
          <Button
            {...slot('allow-session', !canAllow, needs)}
            size="sm"
            variant="outline"
            data-testid={TEST_IDS.allowSessionButton}
            title={session.covers}
            onClick={() => onChoose(session)}
            className="data-proposed:border-ring @max-[32rem]:order-first @max-[32rem]:basis-full"
          >
            {session.label}
          </Button>
        )}
        {onAllow && (
          <Button
            {...slot('allow-once', !canAllow, needs)}
            size="sm"
            variant={isHighRisk ? 'outline' : 'default'}
            data-testid={TEST_IDS.approveButton}
            title={incompleteReason}
            onClick={onAllow}
            className="data-proposed:border-ring"
          >
            {props.allowLabel ?? t('toolApprovalDialog.allowOnce')}
            {hasShortcuts && <Kbd>A</Kbd>}
          </Button>
        )}
      </span>
      {hasMore && options.alwaysUnavailable && (
        <span id="allow-always-unavailable-reason" className="sr-only">
          {options.alwaysUnavailable}
        </span>
      )}
      {isLocked && <Reason id="approval-decision-locked">{lockedReason}</Reason>}
      {incompleteReason !== undefined && <Reason id="approval-required-inputs">{incompleteReason}</Reason>}
    </div>
  );
}

/**
 * The id is what the aria-describedby of the disabled buttons points at; keep the two in step.
 */
const Reason = ({ id, children }: { id: string; children: ReactNode }) => (
  <p id={id} className="w-full text-meta text-muted-foreground">
    {children}
  </p>
);

interface MoreChoicesProps extends DecisionRowProps {
  lasting: readonly ApprovalOption[];
  /**
   * The slot attributes for the button that opens the menu. With them it takes part in the arrow
   * keys like the plain buttons.
   */
  trigger: object;
}

/**
 * Lists the lasting answers, then the reason why there is no permanent one, then the ways to a
 * rule form and to the settings. Picking an option answers at once; the last two entries decide
 * nothing themselves.
 */
function MoreChoices({ lasting, trigger, options, onChoose, onEditRule, onOpenPermanentDeny }: MoreChoicesProps) {
  const { t } = useI18n();
  return (
    <Menu modal={false}>
      <MenuTrigger asChild>
        <Button {...trigger} size="sm" variant="outline" title={options.alwaysUnavailable}>
          {t('toolApprovalDialog.decisionMore')}
          <Icon name="chevronDown" />
        </Button>
      </MenuTrigger>
      <MenuContent align="end" className="max-w-96">
        {lasting.map((option) => (
          <MenuItem
            key={option.choice}
            onSelect={() => onChoose(option)}
            className="flex-col items-start! gap-0! py-1.5"
            data-testid={`approval-${option.choice}`}
          >
            {option.label}
            {option.covers && (
              <span className={`text-meta wrap-anywhere text-muted-foreground ${option.isCode ? 'font-mono' : ''}`}>
                {option.covers}
              </span>
            )}
          </MenuItem>
        ))}
        {options.alwaysUnavailable && (
          <p className="px-2 py-1.5 text-meta text-muted-foreground">{options.alwaysUnavailable}</p>
        )}
        {(options.ruleForm || onOpenPermanentDeny) && <MenuSeparator />}
        {options.ruleForm && <MenuItem onSelect={onEditRule}>{t('toolApprovalDialog.editRule')}</MenuItem>}
        {onOpenPermanentDeny && (
          <MenuItem data-testid={TEST_IDS.openPermanentDenySettings} onSelect={onOpenPermanentDeny}>
            {t('toolApprovalDialog.openPermissionSettings')}
          </MenuItem>
        )}
      </MenuContent>
    </Menu>
  );
}

export interface CardKeys {
  isLocked: boolean;
  /** Escape must not answer. */
  requireExplicit: boolean;
  onDeny: () => void;
  /**
   * When absent, the letter A is swallowed without an answer.
   */
  onAllow?: (() => void) | undefined;
  /** Each answer of the card names something of its own, so no letter stands for one. */
  hasShortcuts: boolean;
}

/**
 * Places with their own use for keys. Typing 'a' or 'd' in a rule field must not answer the
 * request, and an open menu needs its arrows and Escape.
 */
const WRITES = 'input, textarea, select, [role="textbox"], [contenteditable="true"], [role="menu"]';

/** What a key means while the focus is in a card. Keys that mean something here reach nothing else of the window. */
export function useCardKeys({ isLocked, requireExplicit, onDeny, onAllow, hasShortcuts }: CardKeys) {
  const card = useRef<HTMLDivElement>(null);
  // Moves the focus among the enabled buttons in DOM order, without wrapping. On the last of four,
  // a step of 1 asks for index 4, finds undefined and leaves the focus alone. If no button has the
  // focus, as when the card itself does, the first press goes to the tab stop whichever arrow it
  // was.
  const move = (step: 1 | -1) => {
    const slots = card.current?.querySelectorAll<HTMLButtonElement>('[data-decision-slot]') ?? [];
    const buttons = [...slots].filter(({ disabled }) => !disabled);
    const at = buttons.indexOf(document.activeElement as HTMLButtonElement);
    const next = at === -1 ? buttons.find(({ tabIndex }) => tabIndex === 0) : buttons[at + step];
    next?.focus();
  };
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const target = event.target as HTMLElement;
    // React also passes events from a menu rendered elsewhere in the DOM up to this card, so the
    // check looks at the target and its ancestors.
    if (event.nativeEvent.isComposing || target.closest(WRITES)) return;
    // Arrows count on the row or on the bare card. Elsewhere in the content they keep their usual
    // effect, such as scrolling.
    const isOnRow = target === card.current || target.closest(DECISION_ROW_SELECTOR) !== null;
    // With Ctrl, Meta or Alt the letter belongs to another command, such as select all. Shift is
    // let through.
    const isLetter = !event.ctrlKey && !event.metaKey && !event.altKey;
    // Single characters are lowered so that Caps Lock doesn't matter; names such as 'Escape' keep
    // their case and match below.
    const act = actionOf(event.key.length === 1 ? event.key.toLowerCase() : event.key, isOnRow, isLetter);
    // Undefined means the key has no meaning here and goes on to the rest of the window.
    if (!act) return;
    event.preventDefault();
    event.stopPropagation();
    // Stands after the event is stopped: while locked, or while a key is held down, the key is
    // consumed but answers nothing. A key held from an earlier card thus can't decide this one by
    // repeating.
    if (isLocked || event.repeat) return;
    act();
  };
  // Unlike undefined, this consumes the key without doing anything.
  const nothing = () => {};
  const actionOf = (key: string, isOnRow: boolean, isLetter: boolean): (() => void) | undefined => {
    switch (key) {
      case 'ArrowRight':
        return isOnRow ? () => move(1) : undefined;
      case 'ArrowLeft':
        return isOnRow ? () => move(-1) : undefined;
      case 'Escape':
        // A request that needs an explicit answer swallows Escape, so it doesn't close something
        // behind the card either.
        return requireExplicit ? nothing : onDeny;
      case 'a':
        // Falls back to nothing both without shortcuts and without onAllow, so a blocked A doesn't
        // reach a shortcut of the window.
        return isLetter ? (hasShortcuts && onAllow) || nothing : undefined;
      case 'd':
        return isLetter ? (hasShortcuts ? onDeny : nothing) : undefined;
    }
    return undefined;
  };
  // A tab index of -1 lets code focus the card without adding a tab stop; with the focus there,
  // letters and arrows work straight away.
  return { ref: card, tabIndex: -1, onKeyDown };
}
