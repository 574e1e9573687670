import type { LabelKey } from '#shared/locale/page-texts.ts';

export type SkillTabId = 'enterprise' | 'all' | 'user';

interface SkillTab {
  id: SkillTabId;
  title: LabelKey;
  /** The organisation's own name for its market. */
  labelOverride?: string;
}

interface SkillTabOptions {
  showEnterprise?: boolean;
  showMarket?: boolean;
  enterpriseFirst?: boolean;
  enterpriseLabel?: string;
}

/** Returns the tabs of the skill screen in their order. */
export function buildSkillTabs(options: SkillTabOptions): SkillTab[] {
  const { showEnterprise = false, showMarket = true, enterpriseFirst = false } = options;
  const enterprise: SkillTab[] = showEnterprise
    ? [
        {
          id: 'enterprise',
          title: 'skills.tabs.enterprise',
          ...(options.enterpriseLabel && { labelOverride: options.enterpriseLabel }),
        },
      ]
    : [];
  return [
    ...(enterpriseFirst ? enterprise : []),
    ...(showMarket ? [{ id: 'all', title: 'skills.tabs.skillSquare' } as const] : []),
    ...(enterpriseFirst ? [] : enterprise),
    { id: 'user', title: 'skills.tabs.userInstalled' },
  ];
}
