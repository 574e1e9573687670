import { lazy } from 'react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { standardWebFlag } from '#shared/standard-web/flag.ts';

const BusinessLinks = lazy(() => import('./business-links.tsx'));

/** Does nothing unless the organisation has business pages. */
export default function BusinessPagesCompanion(props: Pick<PanelTabProps, 'chat' | 'subChatId'>) {
  return useFeatureFlag(standardWebFlag) ? <BusinessLinks {...props} /> : null;
}
