/*
 * Offers a popover in which typing part of a path lists the matching files of one project. The
 * text typed is trimmed, searched for after a short pause, and the answer is kept together with
 * the words it belongs to. Choosing a match closes the popover and hands the path to the owner.
 */
import { useEffect, useState } from 'react';
import type { FileMatch } from '../../../contract/types/workspace.ts';
import { projectRootEquals } from '../../../shared/project-names.ts';
import { useI18n } from '../i18n-provider.tsx';
import { Button } from '../kit/button.tsx';
import { Input } from '../kit/form.tsx';
import { highlightMatches } from '../kit/highlight-matches.tsx';
import { Icon } from '../kit/icon.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../kit/popover.tsx';
import { workspace } from './workspace.ts';

const SEARCH_DELAY_MS = 150;

interface FolderSearchProps {
  projectRoot: string;
  onChoose: (path: string) => void;
}

/** Finds a file of the project by a part of its path. */
export function FolderSearch({ projectRoot, onChoose }: FolderSearchProps) {
  const { t } = useI18n();
  // Held here rather than by the popover, so that choosing a match can close it.
  const [open, setOpen] = useState(false);
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button size="icon-xs" variant="ghost" aria-label={t('folderView.search')} title={t('folderView.search')}>
          <Icon name="search" />
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end" className="w-96! p-2!" aria-label={t('folderView.search')}>
        <Matches
          projectRoot={projectRoot}
          onChoose={(path) => {
            setOpen(false);
            onChoose(path);
          }}
        />
      </PopoverContent>
    </Popover>
  );
}

function Matches({ projectRoot, onChoose }: FolderSearchProps) {
  const { t } = useI18n();
  const [query, setQuery] = useState('');
  // Older matches stay on the list while a new search runs; the stored query shows whether they
  // answer the present words, and only then may the list be called empty.
  const [found, setFound] = useState<{ query: string; matches: readonly FileMatch[] }>();
  // The effect depends on the trimmed text, so a space typed at the end starts no new search.
  const words = query.trim();
  useEffect(() => {
    if (!words) return undefined;
    // Clearing the timer stops a search that has not begun; this flag drops the answer of one that
    // has. If "ab" is answered after "abc" was typed, that answer is ignored.
    let isOver = false;
    const timer = setTimeout(async () => {
      const answer = await workspace()
        .searchFiles(words)
        .catch(() => undefined);
      if (isOver) return;
      // The search is given no project, so matches from other roots are sorted out here. A
      // rejected call or a refusal counts as no matches.
      const matches = answer?.ok ? answer.matches.filter(({ root }) => projectRootEquals(root, projectRoot)) : [];
      setFound({ query: words, matches });
    }, SEARCH_DELAY_MS);
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [words, projectRoot]);
  // Emptying the field leaves the last result in place, so it is hidden here.
  const matches = words ? (found?.matches ?? []) : [];
  return (
    <div role="search" className="flex flex-col gap-1">
      <Input
        autoFocus
        type="search"
        value={query}
        placeholder={t('folderView.searchPlaceholder')}
        aria-label={t('folderView.searchPlaceholder')}
        onChange={({ target }) => setQuery(target.value)}
      />
      <ul className="max-h-72 overflow-y-auto">
        {matches.map(({ path, relativePath }) => (
          <li key={path}>
            <button
              type="button"
              title={relativePath}
              onClick={() => onChoose(path)}
              className="focus-inside flex h-8 w-full items-center rounded-control px-2 text-left hover:bg-accent/60 focus-visible:bg-accent"
            >
              <span className="truncate [direction:rtl]">
                <bdi>{highlightMatches(relativePath, words) ?? relativePath}</bdi>
              </span>
            </button>
          </li>
        ))}
      </ul>
      {words !== '' && found?.query === words && matches.length === 0 && (
        <p role="status" className="px-2 py-1 text-muted-foreground">
          {t('folderView.searchNothing')}
        </p>
      )}
    </div>
  );
}
