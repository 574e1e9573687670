import type { PageTranslator } from '#shared/locale/page-texts.ts';
import type { SelectedAppPackage } from './installed-apps.ts';

export type ReplacedApp = Pick<
  SelectedAppPackage,
  'installedName' | 'installedVersion' | 'findsData' | 'hasNamesake'
>;

/** Says for which other application the user could take this one, or whose data it gets. */
export function describeReplaced(
  { installedName, installedVersion, findsData, hasNamesake }: ReplacedApp,
  t: PageTranslator,
): string | undefined {
  const texts = [
    hasNamesake && t('apps.install.hasNamesake'),
    installedName !== undefined &&
      installedVersion !== undefined &&
      t('apps.install.replaces', { name: installedName, version: installedVersion }),
    findsData && t('apps.install.findsData'),
  ];
  return texts.filter(Boolean).join(' ') || undefined;
}
