import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { Folder } from 'lucide-react';
import { iconOfFile } from '../design/file-icon.tsx';
import { useRpc } from '../identity/page-context.ts';
import { useSkillItems } from '../skills/use-skill-items.ts';
import type { ComposerItem } from '../workbench/composer-sections.ts';
import { matchesQuery, useComposerSections } from '../workbench/use-composer-sections.ts';
import { isMentionStart } from './mentions.ts';
import type { FoundFile } from '#shared/files/file-records.ts';

/** The trigger and the query that precede the cursor. */
export interface SuggestionRequest {
  trigger: '@' | '/';
  query: string;
  /** The position of the trigger in the text. */
  start: number;
}

/** `section` is the heading under which the item is listed. */
export type Suggestion = ComposerItem & { section?: string };

/**
 * Parses the text before the cursor. "@" triggers everywhere but in addresses, because Chinese has no spaces between
 * words. "/" triggers only at the start of the message, where Chinese input methods type "、" or "／" for it.
 */
export function readSuggestionRequest(before: string): SuggestionRequest | undefined {
  const found = /@(?<mention>[^\s@]{0,60})$|^[/／、](?<command>[^\s/]{0,60})$/u.exec(before);
  if (!found) return undefined;
  const { index: start, groups: { mention, command = '' } = {} } = found;
  if (mention === undefined) return { trigger: '/', query: command, start };
  return isMentionStart(before, start) ? { trigger: '@', query: mention, start } : undefined;
}

const maxFiles = 6;

/**
 * Returns the mention token of a path, or the quoted path if it contains a character that would end the token.
 */
function tokenOfFile(path: string, type: FoundFile['type']): string {
  return /[\]\r\n]/.test(path) ? JSON.stringify(path) : `@[${type}:local:${path}]`;
}

/** Returns what can be inserted, and whether a search is running, so that the list may still be of the one before. */
export function useSuggestions(
  request: SuggestionRequest | undefined,
  directory: string | undefined,
): { suggestions: readonly Suggestion[]; isSearching: boolean } {
  const { files } = useRpc();
  const query = request?.query ?? '';
  const skills = useSkillItems({ isOpen: request?.trigger === '@' });
  const sections = useComposerSections('slash', {
    isOpen: request?.trigger === '/',
    directory,
    query,
  });
  const mentions = useComposerSections('mention', {
    isOpen: request?.trigger === '@',
    directory,
    query,
  });
  const hasFiles = request?.trigger === '@' && directory !== undefined;
  const found = useQuery({
    ...files.search.queryOptions({ projectPath: directory ?? '', query, limit: maxFiles }),
    enabled: hasFiles,
    placeholderData: keepPreviousData,
  });
  const isSearching = hasFiles && (found.isPending || found.isPlaceholderData);
  if (!request) return { suggestions: [], isSearching };

  if (request.trigger === '/') {
    const suggestions = sections.flatMap(({ title, items }) =>
      items.map((item) => ({ ...item, section: title })),
    );
    return { suggestions, isSearching };
  }

  const others = mentions.flatMap(({ items }) => items);
  const included = others.flatMap(({ skillNames = [] }) =>
    skillNames.map((name) => `@[skill:${name}]`),
  );
  const skillSuggestions = skills.filter(
    (skill) =>
      matchesQuery(skill, query) && !('mention' in skill && included.includes(skill.mention.token)),
  );

  const fileSuggestions = (found.data?.items ?? []).map(({ path, type }): Suggestion => {
    const segments = path.split('/');
    const name = segments.pop() ?? path;
    return {
      icon: type === 'folder' ? Folder : iconOfFile(name),
      name,
      mention: { label: `@${name}`, token: tokenOfFile(path, type) },
      detail: segments.join('/'),
    };
  });
  return { suggestions: [...fileSuggestions, ...others, ...skillSuggestions], isSearching };
}
