import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { useRpc } from '../identity/page-context.ts';
import { languageAtom } from '../locale/language.ts';
import { presentSkill, toReadableName } from './skill-list.ts';

/** Returns the title of the skill with that name, for people. Returns undefined if there is no name. */
export function useSkillTitle(name: string | undefined): string | undefined {
  const language = useAtomValue(languageAtom);
  const { data: installed } = useQuery({
    ...useRpc().skills.list.queryOptions(),
    enabled: name !== undefined,
  });
  if (name === undefined) return undefined;
  const skill = installed?.find((each) => each.name === name);
  if (skill) return presentSkill(skill, language).title;
  // The skills of applications and plugins have the id of their package before their name.
  return toReadableName(name.slice(name.lastIndexOf(':') + 1));
}
