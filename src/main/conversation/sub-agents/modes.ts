/*
 * Turns the mode name of a profile into a short preamble for the agent's prompt. A name is first
 * resolved to a mode, falling back to an empty one, and the mode is then rendered as tagged
 * blocks. An empty mode renders as an empty string, so an agent without a mode gets no extra text.
 */
import { t } from '../../../i18n/runtime.ts';
import { createLogger } from '../../logging/logger.ts';

const log = createLogger('sub-agents');

// How a profile wants its agent to go about a task. Its tools are given apart: a mode grants nothing.
export interface AgentMode {
  /**
   * Both fields are optional, and each one left out simply omits its block from the preamble.
   */
  reasoningHint?: string;
  recommendedSkills?: readonly string[];
}

const DEFAULT_MODE: AgentMode = {};

const MODES: Readonly<Record<string, AgentMode>> = {
  default: DEFAULT_MODE,
  plan: {
    reasoningHint:
      'Work out a plan and change nothing. Look at what is there before you decide, name what you are not sure of, and end with the steps in the order in which they should be done.',
  },
  execute: {
    reasoningHint:
      'Carry the task through to its end. Check each step by what it changed before you take the next, and end with what was done and what was not.',
  },
  research: {
    reasoningHint:
      'Collect facts and say where each comes from. Keep what you found apart from what you conclude, and look for what speaks against your first answer.',
  },
  review: {
    reasoningHint:
      'Judge what is there and change nothing. Name each fault with its place and its effect, the gravest first, and leave out matters of taste.',
  },
};

/**
 * Spaces around the name are ignored. A missing or blank name quietly gives the default, while an
 * unknown one gives the default with a warning, so a misspelt profile still runs.
 */
export function resolveMode(name: string | undefined): AgentMode {
  const wanted = name?.trim();
  if (!wanted) return DEFAULT_MODE;
  // Looks at own keys only; a name such as "toString" would otherwise find an inherited function
  // and return it as a mode.
  if (Object.hasOwn(MODES, wanted)) return MODES[wanted]!;
  log.warn("sub-agent: unknown mode '%s' — using default (inert) mode", wanted);
  return DEFAULT_MODE;
}

/**
 * Lines within a block are joined by one line break and blocks by a blank line.
 */
export function buildModePreamble({ reasoningHint, recommendedSkills = [] }: AgentMode): string {
  const blocks = [];
  if (reasoningHint) blocks.push(['<qor-agent-mode-posture>', reasoningHint, '</qor-agent-mode-posture>']);
  if (recommendedSkills.length > 0) {
    blocks.push([
      '<qor-agent-mode-skills>',
      t('be_subagentRunner.modeSkillsRecommendation', { skills: recommendedSkills.join(', ') }),
      t('be_subagentRunner.modeSkillsLoadHint'),
      '</qor-agent-mode-skills>',
    ]);
  }
  return blocks.map((lines) => lines.join('\n')).join('\n\n');
}
