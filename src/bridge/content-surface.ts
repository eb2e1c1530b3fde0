/*
 * Maps the methods for home documents, persona prompts, agent profiles and skills onto their
 * channels. Nothing is cached or checked here: arguments pass through as given and the promise of
 * the main process is returned.
 */
import { CHANNELS } from '../contract/app-contract.ts';
import type { ArgsOf } from '../contract/channel-map.ts';
import type { Channels } from './channels.ts';

const { agents, homeDocs, prompts, skills } = CHANNELS;

/** What shapes the agent: the documents of the home folder, roles, agent profiles and skills. */
export const contentSurface = ({ invoke, subscribe }: Channels) => ({
  homeDocsStatus: () => invoke(homeDocs.upgradeMarkersList),
  homeDocsReadMarker: (markerPath: string) => invoke(homeDocs.markerRead, markerPath),
  homeDocsApplyPackaged: (markerPath: string) => invoke(homeDocs.packagedApply, markerPath),
  homeDocsKeepMine: (markerPath: string) => invoke(homeDocs.markerKeepMine, markerPath),
  homeDocsGetCustom: () => invoke(homeDocs.customGet),
  homeDocsUpdateCustom: (content: string) => invoke(homeDocs.customUpdate, content),
  /** Without a marker the document as it is now is merged. */
  homeDocsMerge: (markerPath?: string) => invoke(homeDocs.mergeRun, markerPath),
  // Takes a string from the caller, unlike homeDocsDiscardMerged, because this surface keeps
  // nothing from an earlier homeDocsMerge.
  homeDocsApplyMerged: (expected: string) => invoke(homeDocs.mergeApply, expected),
  homeDocsDiscardMerged: () => invoke(homeDocs.mergeDiscard),

  listPersonaPromptSummaries: () => invoke(prompts.listSummaries),
  listPersonaPrompts: () => invoke(prompts.list),
  // The parameter type is taken from the contract, so a change to the channel's arguments shows up
  // in callers at compile time.
  savePersonaPrompt: (prompt: ArgsOf<typeof prompts.save>[0]) => invoke(prompts.save, prompt),
  deletePersonaPrompt: (id: string) => invoke(prompts.delete, id),
  // The payload is dropped on purpose of the signature: a handler learns that prompts changed, not
  // which, and has to ask for the list again.
  onPersonaPromptsUpdated: (handler: () => void) => subscribe(prompts.updated, () => handler()),

  listAgentProfiles: () => invoke(agents.list),
  listSkills: () => invoke(skills.list),
});
