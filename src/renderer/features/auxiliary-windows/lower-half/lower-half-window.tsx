import { type ComponentType, useEffect, useMemo, useState } from 'react';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { readStored, writeStored } from '#renderer/platform/storage/page-storage.ts';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import type { Dispose } from '#shared/async/disposable.ts';
import { type ArtifactSnapshot, pollArtifactSnapshot } from './artifact-snapshot-poller.ts';
import {
  type LowerHalfLayout,
  lowerHalfLayoutSchema,
  type LowerHalfModule,
  seedLowerHalfLayout,
} from './layout-seeding.ts';
import { type AppSurfaceKeys, appSurfaceKeysOf } from './surface-keys.ts';

/** What the window needs of the host of installed applications. */
export interface AppViews {
  registerRoute: (keys: AppSurfaceKeys) => Dispose;
  AppViewHost: ComponentType<{
    moduleId: string;
    layoutScopeId: string;
    active: boolean;
    visible: true;
    presented: boolean;
    config: LowerHalfModule['config'];
    surfaceKeys: AppSurfaceKeys;
    artifacts: ArtifactSnapshot | undefined;
  }>;
}

interface LowerHalfWindowProps {
  layoutScopeId: string;
  modules: readonly LowerHalfModule[];
  chatId: string;
  subChatId?: string;
  apps: AppViews;
}

/** Shows workbench modules on the lower half of a foldable device. */
export function LowerHalfWindow(props: LowerHalfWindowProps) {
  const { layoutScopeId, modules, chatId, subChatId, apps } = props;
  const artifacts = useArtifactSnapshot(chatId, subChatId);
  const [layout, setLayout] = useLayout(layoutScopeId, modules);
  const { root, chrome } = layout;
  const shown = (root?.moduleIds ?? []).flatMap((id) => layout.modules[id] ?? []);
  const activate = (activeModuleId: string): void => {
    if (root) setLayout({ ...layout, root: { ...root, activeModuleId } });
  };
  const view = (module: LowerHalfModule) => (
    <ModuleView
      key={module.id}
      module={module}
      layoutScopeId={layoutScopeId}
      isActive={module.id === root?.activeModuleId}
      apps={apps}
      artifacts={artifacts}
    />
  );
  return (
    <main className="flex h-full flex-col">
      {chrome.showTabBar || shown.length > 1 ? (
        <Tabs
          label={t('panel.tabs')}
          value={root?.activeModuleId ?? ''}
          onChange={activate}
          tabs={shown.map((module) => ({
            id: module.id,
            label: titleOf(module),
            content: view(module),
          }))}
        />
      ) : (
        shown.map(view)
      )}
    </main>
  );
}

interface ModuleViewProps {
  module: LowerHalfModule;
  layoutScopeId: string;
  isActive: boolean;
  apps: AppViews;
  artifacts: ArtifactSnapshot | undefined;
}

function ModuleView({ module, layoutScopeId, isActive, apps, artifacts }: ModuleViewProps) {
  const { AppViewHost, registerRoute } = apps;
  const keys = useMemo(() => appSurfaceKeysOf(layoutScopeId, module), [layoutScopeId, module]);
  useEffect(() => keys && registerRoute(keys), [keys, registerRoute]);
  if (!keys) {
    return (
      <p className="flex h-full items-center justify-center text-muted">
        {t('workbenchSurface.sidePanelEmpty')}
      </p>
    );
  }
  return (
    <AppViewHost
      moduleId={module.id}
      layoutScopeId={layoutScopeId}
      active={isActive}
      visible
      presented={isActive}
      config={module.config}
      surfaceKeys={keys}
      artifacts={artifacts}
    />
  );
}

function useLayout(layoutScopeId: string, modules: readonly LowerHalfModule[]) {
  const key = `lower-half:${layoutScopeId}`;
  const [changed, setChanged] = useState<{ key: string; layout: LowerHalfLayout }>();
  const stored = useMemo(() => readStored(key, lowerHalfLayoutSchema), [key]);
  const base = changed?.key === key ? changed.layout : stored;
  const layout = useMemo(() => seedLowerHalfLayout(base, modules), [base, modules]);
  useEffect(() => {
    if (layout !== stored) writeStored(key, layout);
  }, [key, layout, stored]);
  return [layout, (next: LowerHalfLayout) => setChanged({ key, layout: next })] as const;
}

function useArtifactSnapshot(chatId: string, subChatId: string | undefined) {
  const session = usePageSession();
  const [snapshot, setSnapshot] = useState<ArtifactSnapshot>();
  useEffect(
    () =>
      pollArtifactSnapshot({
        chatId,
        subChatId,
        query: (id) => session.rpc.chats.getArtifactSnapshot.query({ subChatId: id }),
        isCurrent: () => session.isCurrent(),
        onSnapshot: setSnapshot,
        log: createPageLogger('LowerHalf'),
      }),
    [session, chatId, subChatId],
  );
  return snapshot?.subChatId === subChatId ? snapshot : undefined;
}

function titleOf({ id, config }: LowerHalfModule): string {
  return typeof config?.title === 'string' ? config.title : id;
}
