import { randomUUID } from 'node:crypto';
import type { AppOpenMode } from '#shared/apps/manifest.ts';
import type { ManagementItem } from '../packages/lifecycle/catalogs.ts';
import type { PackageLifecycle } from '../packages/management/package-management.ts';
import { AppsError } from './public-error.ts';

/** A view that a window is about to show. */
export interface WindowLaunch {
  readonly requestId: string;
  readonly target: {
    readonly type: 'app';
    readonly entry: { readonly appId: string; readonly viewId: string; readonly title: string };
  };
}

/** The views that windows have to show, until their pages say that they have done so. */
export class WindowLaunches {
  /** By the page of the window. */
  readonly #launches = new Map<number, WindowLaunch & { readonly lifecycle: PackageLifecycle }>();

  /** Returns "gui" for an application that wants a page of its own, which needs no launch. */
  open(
    pageId: number,
    lifecycle: PackageLifecycle,
    { appId, launch, views, defaultView, presentation }: ManagementItem,
    wantedView: string | undefined,
  ): AppOpenMode {
    const wanted = wantedView ?? defaultView;
    const view = views.find(({ viewId }) => viewId === wanted) ?? views[0];
    if (launch.status !== 'ready' || !view) throw new AppsError('apps-unavailable');
    if (wantedView === undefined && presentation?.defaultOpenMode === 'gui') return 'gui';
    const { viewId, title } = view;
    const target = { type: 'app', entry: { appId, viewId, title } } as const;
    this.#launches.set(pageId, { lifecycle, requestId: randomUUID(), target });
    return 'desk';
  }

  /** Returns what a window has to show. What was opened for other installed applications no longer counts. */
  get(pageId: number, lifecycle: PackageLifecycle | undefined): WindowLaunch | undefined {
    const launch = this.#launches.get(pageId);
    if (!launch || launch.lifecycle !== lifecycle) return undefined;
    const { requestId, target } = launch;
    return { requestId, target };
  }

  acknowledge(pageId: number, requestId: string): void {
    if (this.#launches.get(pageId)?.requestId === requestId) this.#launches.delete(pageId);
  }
}
