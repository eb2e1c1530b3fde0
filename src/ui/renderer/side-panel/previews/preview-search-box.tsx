/*
 * A search field without a state of its own: it shows the query it is given and reports each edit
 * through setQuery. The placeholder is also its accessible name, as no label is visible.
 */
import { Input } from '../../kit/form.tsx';
import { Icon } from '../../kit/icon.tsx';

export interface PreviewSearchBoxProps {
  query: string;
  setQuery: (query: string) => void;
  placeholder: string;
}

export function PreviewSearchBox({ query, setQuery, placeholder }: PreviewSearchBoxProps) {
  return (
    <div role="search" className="relative min-w-0 flex-1">
      <Icon name="search" className="pointer-events-none absolute top-2 left-2 text-muted-foreground" />
      <Input
        type="search"
        data-testid="chat-preview-search"
        className="pl-8!"
        value={query}
        placeholder={placeholder}
        aria-label={placeholder}
        onChange={({ target }) => setQuery(target.value)}
      />
    </div>
  );
}
