import type { SessionReference } from '#shared/apps/errors.ts';
import type {
  AppViewDisplayRequest,
  AppViewDisplayResult,
  AppViewPresentation,
  AppViewProjection,
} from '#shared/apps/views.ts';
import { isPlainRecord } from '#shared/json.ts';
import type { ViewRequest } from './presentations.ts';
import { capabilityError } from './view-mount-records.ts';

export const invalid = (message: string) => capabilityError('INVALID_REQUEST', message);

export type Check = () => void;

export type Presentation = Pick<AppViewPresentation, 'active' | 'visible'>;

/** The workbench, which shows views in its windows. */
export interface SessionViewPort {
  /** Asks the window to change or describe what it shows. `check` runs again after each wait. */
  display: (
    kind: AppViewDisplayRequest['kind'],
    projection: AppViewProjection,
    request: ViewRequest,
    check: Check,
    webContentsId: number,
  ) => Promise<AppViewDisplayResult>;
  /** Returns the page of a live window, by default that of the main one. */
  resolveWindow: (webContentsId?: number) => number;
  /** Throws if there is no such session. */
  require: (sessionId: string) => { session: SessionReference; assertCurrent: Check };
  /** Remembers what a file view has saved when it closes. */
  captureCommittedClose?: (projection: AppViewProjection, check: Check) => unknown;
}

export function readPresentation(value: unknown, message: string): Presentation {
  const { active, visible } = isPlainRecord(value) ? value : {};
  if (typeof active !== 'boolean' || typeof visible !== 'boolean') throw invalid(message);
  return Object.freeze({ active, visible });
}
