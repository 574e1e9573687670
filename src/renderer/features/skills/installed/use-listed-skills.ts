import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { type ListedSkill, listSkills } from '#renderer/platform/skills/skill-list.ts';
import { compareVersions } from '#shared/extension-market/compare-versions.ts';
import type { InstalledSkill, SkillHeader } from '#shared/skills/skill-records.ts';

export interface InstalledSkillEntry extends ListedSkill {
  skill: SkillHeader;
  /** Where the skill came from: "market", "enterprise", "user" or "builtin". */
  origin: string;
  marketSkillId?: string;
  /** The version of the market, if it is newer. */
  newVersion?: string;
}

/** Returns the user's skills and the built-in ones, with the updates that the market has for them. */
export function useListedSkills(): InstalledSkillEntry[] {
  const { skills } = useRpc();
  const language = useAtomValue(languageAtom);
  // Users write skills in an editor, and expect to see them on their return.
  const reload = { refetchOnWindowFocus: 'always' } as const;
  const installed = useQuery({ ...skills.list.queryOptions(), ...reload }).data ?? [];
  const builtin = useQuery({ ...skills.listBuiltin.queryOptions(), ...reload }).data ?? [];
  // Updates are a bonus: without the market the list is complete without them.
  const published = useQuery(skills.checkVersions.queryOptions()).data?.versions ?? {};
  return listSkills(installed, builtin, language).flatMap((entry) => {
    const isEntry = ({ folderName }: { folderName: string }) => folderName === entry.folderName;
    const own = entry.isOwn ? installed.find(isEntry) : undefined;
    const skill = own ?? builtin.find(isEntry);
    if (!skill) return [];
    const origin = originOf(own);
    const { marketSkillId } = own ?? {};
    const latest = marketSkillId && origin !== 'enterprise' ? published[skill.name] : undefined;
    const isNewer = latest && skill.version && compareVersions(latest, skill.version) > 0;
    return [{ ...entry, skill, origin, marketSkillId, ...(isNewer && { newVersion: latest }) }];
  });
}

function originOf(
  skill: Pick<InstalledSkill, 'marketSkillId' | 'installSource' | 'installMethod'> | undefined,
): string {
  if (!skill) return 'builtin';
  if (skill.installSource === 'enterprise-market') return 'enterprise';
  // Whoever has shared a skill of the market may have changed it.
  return skill.marketSkillId && skill.installMethod !== 'share' ? 'market' : 'user';
}
