import { LibraryBig } from 'lucide-react';
import { Activity, useEffect, useState } from 'react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import {
  artifactRef,
  type ArtifactReference,
  artifactReferenceSchema,
} from '#shared/artifact-space/records.ts';
import { pagesFlag } from '#shared/pages/flag.ts';
import { ArtifactDetail } from './detail/artifact-detail.tsx';
import { Library } from './list/library.tsx';
import { createArtifactSpaceAPI } from './page/space-api.ts';
import { ArtifactSpaceContext } from './page/space-context.ts';
import { usePageScopeKey } from './page/space-scope.ts';

export default function ArtifactSpaceView({ view }: { view: MainView<'artifact-space'> }) {
  const scopeKey = usePageScopeKey();
  const artifactSpaceEnabled = useFeatureFlag('artifactSpaceEnabled');
  const pagesEnabled = useFeatureFlag(pagesFlag);
  if (!artifactSpaceEnabled) {
    return (
      <>
        <MainHeader title={t('artifactSpace.title')} />
        <EmptyState icon={LibraryBig} title={t('artifactSpace.switchedOff')} />
      </>
    );
  }
  // Nothing of one identity's state may survive into another's.
  return <SpaceBody key={`${scopeKey}:${pagesEnabled}`} view={view} />;
}

function SpaceBody({ view }: { view: MainView<'artifact-space'> }) {
  const session = usePageSession();
  const [{ api, mount }] = useState(() => createPageClient(session));
  useEffect(mount, [mount]);
  const opened = artifactReferenceSchema.safeParse(view).data;
  return (
    <ArtifactSpaceContext value={api}>
      {/* The list keeps its filters and selection while an artifact is open. */}
      <Activity mode={opened ? 'hidden' : 'visible'}>
        <Library onOpen={openArtifact} />
      </Activity>
      {opened && <ArtifactDetail key={opened.resourceId} reference={opened} />}
    </ArtifactSpaceContext>
  );
}

function openArtifact(item: ArtifactReference): void {
  mainNavigation.navigate({ type: 'artifact-space', ...artifactRef(item) });
}

function createPageClient(session: PageSession) {
  let isMounted = true;
  return {
    api: createArtifactSpaceAPI({
      rpc: session.rpc,
      isCurrent: () => isMounted && session.isCurrent(),
    }),
    mount: () => {
      isMounted = true;
      return () => {
        isMounted = false;
      };
    },
  };
}
