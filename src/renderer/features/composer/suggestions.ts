import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Folder, Sparkles, type LucideIcon } from 'lucide-react';
import { presentSkill } from '#renderer/features/skills/skill-list.ts';
import { iconOfFile } from '#renderer/platform/design/file-icon.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import type { FoundFile } from '#shared/files/file-records.ts';
import type { Mention } from './draft.ts';

/** What the text before the cursor asks for. */
export interface SuggestionRequest {
  trigger: '@' | '/';
  query: string;
  /** Where it begins in the text. */
  start: number;
}

export interface Suggestion {
  icon: LucideIcon;
  name: string;
  mention: Mention;
  /** What makes it clear which one it is. */
  detail?: string;
}

/** "@" names something anywhere, "/" a skill at the start of the message. */
export function readSuggestionRequest(before: string): SuggestionRequest | undefined {
  const found =
    /(?:^|[\s(（，。])(?<at>@)(?<query>[^\s@]{0,60})$|^(?<slash>\/)(?<command>[^\s/]{0,60})$/u.exec(
      before,
    )?.groups;
  if (!found) return undefined;
  const query = found.query ?? found.command ?? '';
  return { trigger: found.at ? '@' : '/', query, start: before.length - query.length - 1 };
}

const maxOfEach = 6;

/** A path with what ends a token stands for itself. */
function tokenOfFile(path: string, type: FoundFile['type']): string {
  return /[\]\r\n]/.test(path) ? JSON.stringify(path) : `@[${type}:local:${path}]`;
}

export function useSuggestions(
  request: SuggestionRequest | undefined,
  directory: string | undefined,
): readonly Suggestion[] {
  const { files, skills } = useRpc();
  const language = useAtomValue(languageAtom);
  const query = request?.query ?? '';
  const installed = useQuery({ ...skills.list.queryOptions(), enabled: request !== undefined });
  const found = useQuery({
    ...files.search.queryOptions({ projectPath: directory ?? '', query, limit: maxOfEach }),
    enabled: request?.trigger === '@' && directory !== undefined,
    placeholderData: keepPreviousData,
  });
  if (!request) return [];

  const skillSuggestions = (installed.data ?? [])
    .filter(({ disabled, userInvocable }) => !disabled && userInvocable)
    .map((skill) => ({ name: skill.name, ...presentSkill(skill, language) }))
    .filter(({ name, title }) => `${name}\n${title}`.toLowerCase().includes(query.toLowerCase()))
    .map(({ name, title, description }): Suggestion => ({
      icon: Sparkles,
      name: title,
      mention: { label: `@${name}`, token: `@[skill:${name}]` },
      detail: description,
    }));
  if (request.trigger === '/') return skillSuggestions;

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
  return [...fileSuggestions, ...skillSuggestions.slice(0, maxOfEach)];
}
