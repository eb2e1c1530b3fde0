import { t, translate } from '../../../i18n/runtime.ts';
import { cutToBytes } from './cut-to-bytes.ts';
import { fenced, REFERENCE_DATA } from './fence.ts';
import type { PromptMemory, PromptProject } from './prompt-inputs.ts';

// What the user keeps in the home of Qor for every conversation. The agent documents are the user's own orders; the rest
// is knowledge, part of it written by models, and gives none.
const MAX_DOCUMENT_BYTES = 32 * 1024;
const MAX_KNOWLEDGE_BYTES = 16 * 1024;

export function userInstructions(memory: PromptMemory): string {
  const documents = [memory.getAgentsMd(), memory.getAgentsCustomMd()].map((text) => text.trim()).filter(Boolean);
  if (documents.length === 0) return '';
  const text = documents.map((document) => shortened(document, MAX_DOCUMENT_BYTES)).join('\n\n');
  return fenced({ tag: 'qor-user-instructions', lines: [t('be_systemPromptBuilder.userInstructionsIntro')] }, text);
}

export function userKnowledge(memory: PromptMemory, project: PromptProject | null): string {
  const overview = project
    ? memory.getPromptLongTermMemoryOverview({ projectRoot: project.projectRoot, projectName: project.projectName })
    : memory.getPromptLongTermMemoryOverview();
  const sections = [
    ['User preferences', memory.getUserPreferences()],
    ['Urgent Memory', indexSection(memory.memoryIndex, 'Urgent Memory', 'be_memoryManager.urgentMemoryPlaceholder')],
    ['References', indexSection(memory.memoryIndex, 'References', 'be_memoryManager.referencesPlaceholder')],
    ['Overview', overview],
  ] as const;
  const text = sections
    .filter(([, body]) => body.trim() !== '')
    .map(([title, body]) => `## ${title}\n${shortened(body.trim(), MAX_KNOWLEDGE_BYTES)}`)
    .join('\n\n');
  return text && fenced({ tag: 'qor-user-memory', lines: [REFERENCE_DATA] }, text);
}

const shortened = (text: string, maxBytes: number): string => {
  const cut = cutToBytes(text, maxBytes);
  return cut.length < text.length ? `${cut}\n${t('be_systemPromptBuilder.userDocumentCut')}` : text;
};

/** New indexes invite the user to write something there, in the language of that day. */
function indexSection(index: string, title: string, placeholderKey: string): string {
  const lines = index.split(/\r?\n/);
  const start = lines.indexOf(`## ${title}`) + 1;
  if (start === 0) return '';
  const end = lines.findIndex((line, at) => at >= start && line.startsWith('## '));
  const text = lines
    .slice(start, end === -1 ? undefined : end)
    .join('\n')
    .trim();
  const isPlaceholder = (['en', 'ko'] as const).some((locale) => translate(locale, placeholderKey) === text);
  return isPlaceholder ? '' : text;
}
