/*
 * Draws the back and forward buttons and the breadcrumb beside them. It holds no state: the caller
 * passes in what is possible, the labels and the handlers, and a click goes straight back to those
 * handlers. A segment hands over its target, so the caller decides how to get there.
 */
import { Fragment } from 'react';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { Icon, type IconName } from '../kit/icon.tsx';
import type { Place } from '../sidebar/places/view-history.ts';
import type { ViewPathSegment } from '../sidebar/places/view-path-segments.ts';

export interface ViewNav {
  canGoBack: boolean;
  canGoForward: boolean;
  /**
   * The labels only change the wording. Whether a button can be pressed is up to canGoBack and
   * canGoForward, so a missing label gives the plain text and does not disable anything.
   */
  backLabel?: string | undefined;
  forwardLabel?: string | undefined;
  onBack: () => void;
  onForward: () => void;
  /**
   * Ordered from the outermost to the current place, since the last one is drawn as the current
   * page. The keys must differ, as they serve as React keys and as part of the test ids.
   */
  segments: readonly ViewPathSegment[];
  onSelectSegment: (target: Place) => void;
}

/** Back, forward, and where the user is. */
export function ViewPathNav(nav: ViewNav) {
  const { t } = useI18n();
  const { backLabel, forwardLabel, segments, onSelectSegment } = nav;
  return (
    <>
      <div data-testid="view-path-nav" className="flex shrink-0">
        <StepButton
          testId="view-path-back"
          icon="chevronLeft"
          label={backLabel ? t('viewPathNav.backTo', { label: backLabel }) : t('viewPathNav.back')}
          disabled={!nav.canGoBack}
          onClick={nav.onBack}
        />
        <StepButton
          testId="view-path-forward"
          icon="chevronRight"
          label={forwardLabel ? t('viewPathNav.forwardTo', { label: forwardLabel }) : t('viewPathNav.forward')}
          disabled={!nav.canGoForward}
          onClick={nav.onForward}
        />
      </div>
      <nav
        aria-label={t('viewPathNav.ariaLabel')}
        data-testid="view-path-breadcrumb"
        className="hidden max-w-[45%] min-w-0 items-center gap-0.5 text-ui text-muted-foreground md:flex"
      >
        {segments.map((segment, index) => (
          <Fragment key={segment.key}>
            {index > 0 && <Icon name="chevronRight" className="size-3!" />}
            <Segment segment={segment} isLast={index === segments.length - 1} onSelect={onSelectSegment} />
          </Fragment>
        ))}
      </nav>
    </>
  );
}

interface SegmentProps {
  segment: ViewPathSegment;
  isLast: boolean;
  onSelect: (target: Place) => void;
}

/**
 * Draws one of three forms. The last segment is plain text marked as the current page, even if it
 * has a target; an earlier one is a button if it has a target and plain text if not. With three
 * segments whose second has no target, just the first can be clicked.
 */
function Segment({ segment: { key, label, target }, isLast, onSelect }: SegmentProps) {
  if (isLast) {
    return (
      <span
        aria-current="page"
        title={label}
        data-testid={`view-path-current-${key}`}
        className="min-w-0 truncate px-1 font-medium text-foreground"
      >
        {label}
      </span>
    );
  }
  const testId = `view-path-segment-${key}`;
  if (!target) {
    return (
      <span data-testid={testId} className="shrink-0 px-1">
        {label}
      </span>
    );
  }
  return (
    <button
      type="button"
      data-testid={testId}
      onClick={() => onSelect(target)}
      className="shrink-0 rounded-code px-1 transition-colors hover:text-foreground"
    >
      {label}
    </button>
  );
}

interface StepButtonProps {
  testId: string;
  icon: IconName;
  label: string;
  disabled: boolean;
  onClick: () => void;
}

/**
 * The button shows an icon alone, so the label serves both as its accessible name and as its
 * tooltip. The rest carries disabled and onClick through to Button.
 */
const StepButton = ({ testId, icon, label, ...rest }: StepButtonProps) => (
  <Button variant="ghost" className="h-8! w-7 px-0!" aria-label={label} title={label} data-testid={testId} {...rest}>
    <Icon name={icon} />
  </Button>
);
