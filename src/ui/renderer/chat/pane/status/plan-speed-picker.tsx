/*
 * Lets the user pick a reasoning speed for a subscription plan and saves it in the settings. The
 * current speed is read from the llm prop, so a saved pick shows once new settings come back
 * through it. For each speed planFor works out which effort the model would really run at, and
 * SpeedNote tells the user where that differs from the speed's own effort or where the speed has
 * no effect. For other runtimes, and plans that offer no speeds, nothing is rendered.
 */
import { useState } from 'react';
import { errorMessageOf } from '../../../../../shared/error-message.ts';
import type { LlmSettings } from '../../../../../shared/models/llm-settings.ts';
import { planReasoning, type ReasoningPlan } from '../../../../../shared/models/reasoning-plan.ts';
import { SUBSCRIPTION_REASONING_SPEEDS } from '../../../../../shared/settings/llm.ts';
import {
  type SubscriptionReasoningSpeed,
  subscriptionReasoningSpeedEffort,
  subscriptionRuntimeDescriptor,
} from '../../../../../shared/subscription-runtime-descriptors.ts';
import { patchSettings } from '../../../hooks/patch-settings.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { cn } from '../../../kit/class-names.ts';
import { Icon } from '../../../kit/icon.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/popover.tsx';
import { useWindowService } from '../../../shell/window-services.ts';

/** How long a model of the user's plan may think, where the plan lets one choose. */
export function PlanSpeedPicker({ llm }: { llm: LlmSettings }) {
  const { t } = useI18n();
  const api = useWindowService('api');
  const [open, setOpen] = useState(false);
  const [isSaving, setIsSaving] = useState(false);

  const runtime = llm.activeChatRuntime;
  const plan = runtime.kind === 'subscription' ? subscriptionRuntimeDescriptor(runtime.provider) : undefined;
  // The hooks stand above this return, so that they run in the same order at each render. The test
  // of the kind looks doubled, but it narrows the type of runtime, whose model is read further
  // down.
  if (!plan?.offersReasoningSpeed || runtime.kind !== 'subscription') return null;
  // Settings without a speed count as medium, so picking medium then only closes the popover and
  // saves nothing.
  const speed = llm.subscriptionReasoningSpeed ?? 'medium';
  const labelOf = (one: SubscriptionReasoningSpeed) => t(`bottomActionRow.speed.${one}`);
  const inUse = t('subscriptionProvidersSection.chatgptPlanInUse');

  // Closes on success or when the current speed is picked again. After a failed save the popover
  // stays open with the old speed still marked, and the reason goes to the console.
  const choose = async (next: SubscriptionReasoningSpeed) => {
    if (next === speed) return setOpen(false);
    // A second pick during a save is dropped, not queued.
    if (isSaving) return;
    setIsSaving(true);
    try {
      // The patch names the speed alone and carries no other setting along.
      await patchSettings(api, { llm: { subscriptionReasoningSpeed: next } });
      setOpen(false);
    } catch (error) {
      console.warn('[qor] model speed pick was refused: %s', errorMessageOf(error));
    } finally {
      setIsSaving(false);
    }
  };

  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger
        data-testid="iab-status-plan-speed"
        data-speed={speed}
        aria-label={`${inUse} · ${t('bottomActionRow.planSpeed')}: ${labelOf(speed)}`}
        className="flex h-6 shrink-0 items-center gap-1 rounded-control px-1 hover:bg-accent/60"
      >
        <span data-testid="iab-status-plan-in-use">{inUse}</span>·
        <span className={cn(!planFor(runtime.model, speed) && 'line-through')}>{labelOf(speed)}</span>
      </PopoverTrigger>
      <PopoverContent align="end" side="top" data-testid="plan-speed-picker" className="p-1!">
        <h3 className="px-2 pt-2 pb-1 text-meta font-medium text-muted-foreground">{t('bottomActionRow.planSpeed')}</h3>
        <div role="listbox" aria-label={t('bottomActionRow.planSpeed')} aria-busy={isSaving}>
          {SUBSCRIPTION_REASONING_SPEEDS.map((one) => (
            <button
              key={one}
              type="button"
              role="option"
              aria-selected={one === speed}
              data-testid={`plan-speed-option:${one}`}
              onClick={() => void choose(one)}
              className="flex min-h-8 w-full items-center gap-2 rounded-control px-2 py-1 text-left hover:bg-accent"
            >
              <span className="w-4 shrink-0">{one === speed && <Icon name="check" />}</span>
              <span className="flex-1">{labelOf(one)}</span>
              <SpeedNote speed={one} label={labelOf(one)} plan={planFor(runtime.model, one)} />
            </button>
          ))}
        </div>
        <footer className="flex items-center gap-2 border-t border-border-subtle px-2 pt-2 pb-1 text-meta text-muted-foreground">
          <span data-testid="plan-usage-in-use" className="flex-1">
            {inUse}
          </span>
          {plan.usageSettingsUrl && (
            <button
              type="button"
              data-testid="plan-usage-manage"
              className="text-link-fg underline underline-offset-3"
              onClick={() => void api.openExternalUrl(plan.usageSettingsUrl!)}
            >
              {t('subscriptionProvidersSection.chatgptPlanManageUsage')}
            </button>
          )}
        </footer>
      </PopoverContent>
    </Popover>
  );
}

/**
 * Narrowed to the one kind of plan that has both a requested and a final effort to compare.
 */
type EffortPlan = Extract<ReasoningPlan, { kind: 'openai-effort' }>;

/**
 * There are three outcomes: no note when the model runs at the effort that the speed asks for, a
 * note with the real effort when it differs, and "not applicable" when there is no plan. If a
 * speed asks for "high" and the plan says "medium", the note names "medium".
 */
function SpeedNote({ speed, label, plan }: { speed: string; label: string; plan: EffortPlan | undefined }) {
  const { t } = useI18n();
  // The last test matters: without a plan both sides are undefined and therefore equal, and the
  // "not applicable" note would be lost.
  if (plan?.effort === plan?.requestedEffort && plan) return null;
  return (
    <span data-testid={`plan-speed-note:${speed}`} className="text-meta text-muted-foreground">
      {plan
        ? t('bottomActionRow.planSpeedRunsAt', { speed: label, effort: plan.effort })
        : t('bottomActionRow.planSpeedNotApplicable')}
    </span>
  );
}

/** Nothing when the speed changes nothing for this model. */
function planFor(model: string | undefined, speed: SubscriptionReasoningSpeed): EffortPlan | undefined {
  // Without a known model there is nothing to work out, so the speed is struck through on the
  // trigger and each option says that it does not apply.
  if (!model) return undefined;
  const requestedEffort = subscriptionReasoningSpeedEffort(speed);
  // Asked as if thinking were on and with no token budget, so that for a given model the answers
  // differ only by the requested effort.
  const plan = planReasoning({ vendor: 'openai', model, enableThinking: true, budgetTokens: 0, requestedEffort });
  // A plan of another kind, or one without an effort, is treated as no plan.
  return plan?.kind === 'openai-effort' && plan.effort ? plan : undefined;
}
