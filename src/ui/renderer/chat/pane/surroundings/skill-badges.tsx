/*
 * Draws a row of badges, one for each loaded skill, and nothing at all if there are none.
 */
import { displaySafeLabel } from '../../../../../shared/display-safe-text.ts';
import { useI18n } from '../../../i18n-provider.tsx';
import { Icon } from '../../../kit/icon.tsx';
import type { LoadedSkill } from '../../state/agent-events.ts';

/** The skills that the agent has read for this conversation. */
export function SkillBadges({ skills }: { skills: readonly LoadedSkill[] }) {
  const { t } = useI18n();
  if (skills.length === 0) return null;
  return (
    <div data-testid="skill-badges-row" className="mb-4 flex flex-wrap gap-1.5">
      {skills.map((skill) => {
        // Name and description pass through displaySafeLabel before they are shown, while the key
        // stays the raw name, so names must be unique in the list. A description that comes out
        // empty gives way to the translated fallback in the tooltip.
        const name = displaySafeLabel(skill.name);
        return (
          <span
            key={skill.name}
            data-testid="skill-badge"
            title={displaySafeLabel(skill.description) || t('skillBadge.loadedFallback', { name })}
            className="flex items-center gap-1 rounded-code border border-border px-1.5 py-0.5 text-tiny"
          >
            <Icon name="sparkles" className="size-3! text-muted-foreground" />
            {t('skillBadge.loadedLabel', { name })}
          </span>
        );
      })}
    </div>
  );
}
