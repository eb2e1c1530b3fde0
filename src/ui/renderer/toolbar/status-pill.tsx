/*
 * Draws one status in either of two forms, chosen by a context: a bordered button in the toolbar
 * or rows in the overflow menu. Callers pass the same props for both and need not know where they
 * are shown. A second action becomes a small button beside the first, or a row of its own.
 */
import { type ReactNode, use } from 'react';
import { Button } from '../kit/button.tsx';
import { cn } from '../kit/class-names.ts';
import { Icon, type IconName, icons } from '../kit/icon.tsx';
import { MenuItem, MenuSeparator } from '../kit/menu.tsx';
import { Spinner } from '../kit/spinner.tsx';
import { OverflowMenuContext } from '../kit/toolbar-button.tsx';

/**
 * The keys double as the permitted values of the tone prop.
 */
const tones = {
  muted: 'text-muted-foreground',
  info: 'text-glass-info',
  success: 'text-glass-success',
  warning: 'text-glass-warning',
  destructive: 'text-glass-destructive',
} as const;

interface PillAction {
  icon: IconName;
  title: string;
  ariaLabel: string;
  onClick: () => void;
  disabled?: boolean;
  testId?: string;
}

export interface StatusPillProps {
  tone: keyof typeof tones;
  icon: IconName;
  /**
   * Visible in the toolbar form alone, as are title and trailing; the menu form writes out
   * ariaLabel as the text of its row. The spoken label must therefore make sense when read by
   * itself.
   */
  label: string;
  title: string;
  ariaLabel: string;
  trailing?: ReactNode;
  busy?: boolean;
  onClick?: () => void;
  disabled?: boolean;
  testId: string;
  secondaryAction?: PillAction | undefined;
}

/** Something about the application itself: a small button in the toolbar, or a row of its menu. */
export function StatusPill(props: StatusPillProps) {
  return use(OverflowMenuContext) ? <MenuForm {...props} /> : <InlineForm {...props} />;
}

/**
 * The spinner takes the place of the icon but is given the same drawing and colour.
 */
const drawIcon = ({ tone, icon, busy }: StatusPillProps) =>
  busy ? <Spinner icon={icons[icon]} className={tones[tone]} /> : <Icon name={icon} className={tones[tone]} />;

function InlineForm(props: StatusPillProps) {
  // Being busy changes the icon and the cursor but does not block clicks; a caller that wants that
  // must pass disabled too.
  const { label, trailing, busy, secondaryAction: second } = props;
  return (
    <span className="inline-flex h-7 shrink-0 rounded-control border border-border">
      <PillButton {...props} className={cn('gap-1.5! px-2!', busy && 'cursor-progress!')}>
        {drawIcon(props)}
        <span className="tabular-nums">{label}</span>
        {trailing}
      </PillButton>
      {second && (
        <PillButton {...second} className="-ml-1 w-6 px-0! text-muted-foreground!">
          <Icon name={second.icon} />
        </PillButton>
      )}
    </span>
  );
}

/**
 * Lets the pill and its second action share one button, although they come from different types.
 */
interface PillButtonProps extends Pick<PillAction, 'title' | 'ariaLabel' | 'disabled' | 'testId'> {
  onClick?: () => void;
  className: string;
  children: ReactNode;
}

// One that can do nothing still tells why, also to who comes by key.
function PillButton({ title, ariaLabel, onClick, disabled = false, testId, className, children }: PillButtonProps) {
  // Uses aria-disabled instead of the disabled attribute, which would take the button out of the
  // tab order and its title out of reach. The browser therefore still delivers clicks, and leaving
  // out the handler is what stops them.
  return (
    <Button
      variant="ghost"
      title={title}
      aria-label={ariaLabel}
      aria-disabled={disabled}
      data-testid={testId}
      onClick={disabled ? undefined : onClick}
      className={cn('h-full! font-normal!', className)}
    >
      {children}
    </Button>
  );
}

/**
 * Here disabled goes to the menu item itself. The fragment adds no element, so the rows and the
 * separator become direct children of the menu content, which its rule for hiding the last
 * separator needs.
 */
function MenuForm(props: StatusPillProps) {
  const { ariaLabel, onClick, disabled = false, testId, secondaryAction: second } = props;
  return (
    <>
      <MenuItem data-testid={testId} disabled={disabled} onSelect={onClick}>
        {drawIcon(props)}
        {ariaLabel}
      </MenuItem>
      {second && (
        <MenuItem data-testid={second.testId} disabled={second.disabled ?? false} onSelect={second.onClick}>
          <Icon name={second.icon} />
          {second.ariaLabel}
        </MenuItem>
      )}
      <MenuSeparator />
    </>
  );
}
