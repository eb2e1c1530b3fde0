/*
 * Shows the model's short name as a chip that opens a popover with the full name, the billing
 * text, the thinking controls and a button to change the model. Only whether the popover is open
 * is kept here; thinking is read from the props and changed through their callbacks. When
 * reasoning is not available, both the gauge and the controls are left out.
 */
import { useId, useState } from 'react';
import { useI18n } from '../../../i18n-provider.tsx';
import { Button } from '../../../kit/button.tsx';
import { Label, Switch } from '../../../kit/form.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/popover.tsx';
import type { ReasoningControl } from './reasoning-control.ts';
import { ReasoningGauge, ReasoningRange } from './reasoning-range.tsx';

interface ModelChipProps {
  /**
   * The full name, for the tooltip and the heading; displayModel is the form shown on the chip.
   */
  vendorModel: string;
  displayModel: string;
  /** Who pays, where it is not the price list. */
  billing: string | undefined;
  /**
   * This and the next two repeat fields of reasoning, and the caller must pass the same values, or
   * the switch and the range will disagree.
   */
  enableThinkingChat: boolean;
  reasoningAvailable: boolean;
  onToggleThinking: () => void;
  reasoning: ReasoningControl;
  onOpenModelSettings: () => void;
}

/** The model that answers. A click shows whose it is, how much it thinks, and the way to another. */
export function ModelChip(props: ModelChipProps) {
  const { vendorModel, displayModel, billing, enableThinkingChat, reasoningAvailable, reasoning } = props;
  const { t } = useI18n();
  const [open, setOpen] = useState(false);
  // Ties the label to its switch, and stays unique if several chips are on the page.
  const switchId = useId();
  // The popover's state is held here so that this can close it before the settings open.
  const openSettings = () => {
    setOpen(false);
    props.onOpenModelSettings();
  };
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger
        data-testid="iab-status-model"
        data-tour-anchor="model-picker"
        title={vendorModel}
        className="flex h-6 min-w-0 items-center gap-1 rounded-control px-1 text-foreground hover:bg-accent/60"
      >
        {reasoningAvailable && <ReasoningGauge level={enableThinkingChat ? reasoning.level : 0} />}
        <span className="truncate">{displayModel}</span>
      </PopoverTrigger>
      <PopoverContent align="end" side="top" className="flex flex-col gap-3 p-3!">
        <div>
          <h3 className="font-medium wrap-anywhere">{vendorModel}</h3>
          {billing && <p className="text-meta text-muted-foreground">{billing}</p>}
        </div>
        {reasoningAvailable && (
          <div className="flex flex-col gap-2">
            <Label htmlFor={switchId} className="justify-between">
              {t('bottomActionRow.reasoning')}
              <Switch id={switchId} checked={enableThinkingChat} onCheckedChange={props.onToggleThinking} />
            </Label>
            <ReasoningRange {...reasoning} label={t('bottomActionRow.reasoning')} />
          </div>
        )}
        <Button size="sm" variant="outline" onClick={openSettings}>
          {t('bottomActionRow.changeModel')}
        </Button>
      </PopoverContent>
    </Popover>
  );
}
