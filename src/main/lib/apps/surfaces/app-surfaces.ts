import { randomUUID } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import { pageMessages } from '#main/lib/desktop/deep-links/page-messages.ts';
import { FloatingSurfaceOwner } from '#main/lib/desktop/floating-surfaces/floating-surface-owner.ts';
import { createDisplayService } from '#main/lib/desktop/floating-surfaces/surface-bounds.ts';
import type {
  DeclaredSurface,
  SavedPosition,
} from '#main/lib/desktop/floating-surfaces/surface-records.ts';
import { bringToFront, type WindowManager } from '#main/lib/desktop/window-manager.ts';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import type { Screens } from '#platform/shell/api.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { userMessagePartsSchema } from '#shared/messages/user-message-parts.ts';
import type { AgentActivityTaskService } from '../capabilities/agent-activities.ts';
import { unknownOperation } from '../capabilities/worker-capabilities.ts';
import { createInstalledOwnerId } from '../constants.ts';
import type { AppHostService } from '../host/app-host-service.ts';
import type { InstalledApp } from '../host/installed-app.ts';
import type { AppCapability } from '../host/runtime-source.ts';
import { interruptUser } from '../views/operations/app-dialogs.ts';
import {
  createFileDragProvider,
  createFloatingPanelWindowOptions,
  FileDragStateMonitor,
} from '../views/surface-support.ts';

interface Deps {
  readonly host: Pick<AppHostService, 'isCurrent' | 'onChanged' | 'onWorkerEvent'>;
  readonly identity: LocalIdentityScope | undefined;
  /** Where the places of the windows are remembered. */
  readonly dataDirectory: string;
  readonly windows: Pick<WindowManager, 'createWindow' | 'showMainWindow'>;
  readonly screens: Screens;
  /** Takes the tasks that the user writes in the windows. */
  readonly activities: Pick<AgentActivityTaskService, 'submitForUser'>;
  readonly log: Pick<CategoryLogger, 'warn'>;
}

const requestSchema = z.strictObject({ id: z.string().min(1).max(128) });
const surfaceSchema = z.looseObject({ id: z.string().min(1).max(128), view: z.string() });
const anchorSchema = z.object({
  screenX: z.number(),
  screenY: z.number(),
  right: z.number(),
  bottom: z.number(),
});
const positionsSchema = z.record(
  z.string(),
  z.object({
    displayId: z.string(),
    x: z.number(),
    y: z.number(),
    anchor: anchorSchema.exactOptional(),
  }),
);

let owner: FloatingSurfaceOwner | undefined;

/** Returns undefined as long as no application has floated a window over the desktop. */
export function getFloatingSurfaceOwner(): FloatingSurfaceOwner | undefined {
  return owner;
}

/** Lets applications float small windows with their views over the desktop. */
export function connectAppSurfaces(deps: Deps): {
  readonly serve: AppCapability;
  readonly dispose: AsyncDispose;
} {
  let surfaces: Promise<AppSurfaces> | undefined;
  return {
    async serve(app, ...call) {
      surfaces ??= AppSurfaces.open(deps);
      return (await surfaces).serve(app, ...call);
    },
    dispose: async () => (await surfaces)?.dispose(),
  };
}

class AppSurfaces {
  readonly #deps: Deps;
  readonly #owner: FloatingSurfaceOwner;
  readonly #fileDrag: FileDragStateMonitor;
  readonly #opening = new SingleFlight<string, void>();
  readonly #activations = new Map<string, { app: InstalledApp; end: AsyncDispose }>();
  readonly #open = new Set<string>();
  readonly #stopFollowing: () => void;

  static async open(deps: Deps): Promise<AppSurfaces> {
    const file = new JsonStateFile({
      file: path.join(deps.dataDirectory, 'floating-windows.json'),
      schema: positionsSchema,
      initial: () => ({}),
    });
    // A place that cannot be read is no reason to show nothing.
    const saved = await file.read().catch(() => ({}));
    return new AppSurfaces(deps, new Map(Object.entries(saved)), (key, position) => {
      file
        .update((positions) => ({ ...positions, [key]: position }))
        .catch((error: unknown) => {
          deps.log.warn('Failed to remember the place of a window', { error: errorMessage(error) });
        });
    });
  }

  private constructor(
    deps: Deps,
    positions: Map<string, SavedPosition>,
    save: (key: string, position: SavedPosition) => void,
  ) {
    this.#deps = deps;
    this.#fileDrag = new FileDragStateMonitor(createFileDragProvider());
    this.#owner = new FloatingSurfaceOwner({
      displays: createDisplayService(deps.screens),
      positions: {
        read: (key) => positions.get(key),
        write(key, position) {
          positions.set(key, position);
          save(key, position);
        },
      },
      readFileDrag: () => this.#fileDrag.read(),
      tasks: {
        // The page that asks is ours, and names its own surface.
        validateActivity: () => undefined,
        submit: ({ prompt, clientRequestId, attachments = [], scope }) =>
          deps.activities.submitForUser(scope.installationId, {
            prompt,
            clientRequestId,
            attachments: userMessagePartsSchema.parse(attachments),
          }),
        releaseRoute: () => undefined,
      },
      openPrimaryView: ({ appId }, viewId) => this.#showPage(appId, viewId),
      async focusMainWindow() {
        await deps.windows.showMainWindow();
      },
    });
    owner = this.#owner;
    const endReplaced = (): void => {
      for (const [ownerId, { app }] of this.#activations) {
        if (!deps.host.isCurrent(app)) this.#end(ownerId);
      }
    };
    const stops = [
      deps.host.onChanged(endReplaced),
      deps.host.onWorkerEvent(({ event }) => {
        if (event.type !== 'worker.exit' || event.identity.role !== 'app') return;
        this.#end(createInstalledOwnerId(event.identity.appId));
      }),
    ];
    this.#stopFollowing = () => stops.forEach((stop) => stop());
  }

  readonly serve: AppCapability = async (app, operation, payload, { identity }) => {
    if (operation !== 'show' && operation !== 'hide')
      throw unknownOperation(`surfaces.${operation}`);
    const { id } = requestSchema.parse(payload);
    // The windows belong to the part that also serves their views.
    if (identity.role !== 'app') {
      throw new AgentCapabilityError('PERMISSION_DENIED', 'Only dist/main.mjs can show windows');
    }
    const { appId, installationId } = app;
    const ownerId = createInstalledOwnerId(appId);
    const surface = this.#activate(ownerId, app).find((declared) => declared.id === id);
    if (!surface) {
      const message = `The manifest declares no surface "${id}"`;
      throw new AgentCapabilityError('INVALID_REQUEST', message);
    }
    const key = JSON.stringify([ownerId, id]);
    if (operation === 'hide' && !this.#open.has(key)) return null;
    const worker = { ...identity, scope: { appId, installationId } };
    await this.#owner.bindWorker(ownerId, worker);
    if (!this.#open.has(key)) {
      const open = () => this.#openWindow(key, ownerId, surface);
      await this.#opening.run(key, () => interruptUser(appId, open));
    }
    await this.#owner.setVisibility(ownerId, worker, id, operation === 'show');
    return null;
  };

  #activate(ownerId: string, app: InstalledApp): readonly DeclaredSurface[] {
    const surfaces = listDeclaredSurfaces(app);
    if (this.#activations.has(ownerId)) return surfaces;
    const { appId, installationId, manifest } = app;
    const primaryView = manifest.entrypoints?.primaryView;
    const end = this.#owner.prepareActivation(ownerId, {
      scope: { appId, installationId },
      surfaces,
      ...(primaryView !== undefined && { primaryView }),
    });
    this.#activations.set(ownerId, { app, end });
    return surfaces;
  }

  async #openWindow(key: string, ownerId: string, surface: DeclaredSurface): Promise<void> {
    const { bounds, anchor } = await this.#owner.resolveInitialBounds(ownerId, surface);
    const window = await this.#deps.windows.createWindow(
      createFloatingPanelWindowOptions({
        role: 'floating-surface',
        address: '/floating-view.html',
        bounds,
      }),
    );
    try {
      const place = { window, routeId: randomUUID(), bounds, ...(anchor && { anchor }) };
      this.#owner.openSurface(ownerId, surface.id, place);
    } catch (error) {
      // The application has ended in the meantime.
      await window.close({ force: true });
      throw error;
    }
    this.#open.add(key);
    window.onClosed(() => void this.#open.delete(key));
  }

  async #showPage(appId: string, viewId: string): Promise<void> {
    const window = await this.#deps.windows.showMainWindow();
    bringToFront(window, { retry: true });
    const event = { mainView: 'nkapp', appId, viewId };
    const message = { channel: 'devizovev-connector:navigate', event } as const;
    pageMessages.sendDeeplinkMessage(window, message, this.#deps.identity);
  }

  #end(ownerId: string): void {
    const activation = this.#activations.get(ownerId);
    this.#activations.delete(ownerId);
    Promise.resolve(activation?.end()).catch((error: unknown) => {
      this.#deps.log.warn('Failed to close a window', { error: errorMessage(error) });
    });
  }

  async dispose(): Promise<void> {
    this.#stopFollowing();
    if (owner === this.#owner) owner = undefined;
    this.#fileDrag.dispose();
    await this.#owner.dispose();
  }
}

function listDeclaredSurfaces({ manifest }: InstalledApp): DeclaredSurface[] {
  const { surfaces = [], views = [] } = manifest.capabilities ?? {};
  return surfaces.flatMap((declared) => {
    const { data } = surfaceSchema.safeParse(declared);
    const view = views.find(({ id }) => id === data?.view);
    if (!data || !view) return [];
    const { id, resourceUri } = view;
    return [{ id: data.id, view: { id, resourceUri }, size: declared.size }];
  });
}
