import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { useRpc } from '../identity/page-context.ts';
import { languageAtom } from '../locale/language.ts';
import { useAppName } from '../locale/use-app-name.ts';
import { presentSkill, toReadableName } from './skill-list.ts';

/** Returns the title of the skill with that name, for people. Returns undefined if there is no name. */
export function useSkillTitle(name: string | undefined): string | undefined {
  const language = useAtomValue(languageAtom);
  const { skills, apps } = useRpc();
  const nameOf = useAppName();
  const { data: installed } = useQuery({
    ...skills.list.queryOptions(),
    enabled: name !== undefined,
  });
  const appId = /^nkapp-(.+):/.exec(name ?? '')?.[1];
  const { data: list } = useQuery({
    ...apps.listInstalled.queryOptions(),
    enabled: appId !== undefined,
  });
  if (name === undefined) return undefined;
  const skill = installed?.find((each) => each.name === name);
  if (skill) return presentSkill(skill, language).title;
  // Users know an application, but not the skills in its package.
  const app = list?.items.find((each) => each.appId === appId);
  if (app) return nameOf(app);
  // The skills of applications and plugins have the id of their package before their name.
  return toReadableName(name.slice(name.lastIndexOf(':') + 1));
}
