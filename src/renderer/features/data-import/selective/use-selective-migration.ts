import { useSyncExternalStore } from 'react';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { CodedError } from '#shared/errors.ts';
import {
  SelectiveMigrationController,
  type SelectiveMigrationState,
} from './selective-migration-controller.ts';

export interface SelectiveMigration {
  controller: SelectiveMigrationController;
  state: SelectiveMigrationState;
}

const log = createPageLogger('DataImport');
const controllers = new WeakMap<PageSession, SelectiveMigrationController>();

/** Returns the one migration of the signed-in user, and renders again when it changes. */
export function useSelectiveMigration(): SelectiveMigration {
  const session = usePageSession();
  const controller = controllers.get(session) ?? createController(session);
  return { controller, state: useSyncExternalStore(controller.onChanged, controller.getState) };
}

function createController(session: PageSession): SelectiveMigrationController {
  const controller = new SelectiveMigrationController({
    async request(request) {
      const send = getDesktopApi().selectiveMigrationRequest;
      if (!send || !session.isCurrent()) throw new CodedError('IDENTITY_SCOPE_STALE');
      return send(request);
    },
    onStatusChanged: (listener) =>
      getDesktopApi().onSelectiveMigrationChanged?.((status) => {
        if (session.isCurrent()) listener(status);
      }) ?? (() => {}),
    recordAction: (action) => log.info('Migration screen', { action }),
  });
  controllers.set(session, controller);
  return controller;
}
