import * as z from 'zod/mini';

import { type LocalIdentityScope, localIdentityScopeSchema } from '../identity.ts';
import type { DesktopPerformanceReport } from './window-services.ts';

const id = z.optional(z.string().check(z.minLength(1)));

/** The view that the main window should show, with the records that it names. */
export const mainWindowRouteSchema = z.looseObject({
  view: z.string().check(z.minLength(1)),
  chatId: id,
  subChatId: id,
  cronTaskId: id,
  cronLocalProjectId: id,
  newChatLocalProjectId: id,
});

/** A task's route, whose view is given by the request. */
export const chatRouteSchema = z.omit(mainWindowRouteSchema, { view: true });

export type MainWindowRoute = z.infer<typeof mainWindowRouteSchema>;

/** A route that was checked, with the identity that it was checked for. */
export type AuthorizedWindowRoute = MainWindowRoute & { identityScope?: LocalIdentityScope };

export const expectedScopeSchema = z.optional(localIdentityScopeSchema);

/** A rectangle in page coordinates. */
export const hoverRegionSchema = z.object({
  left: z.number().check(z.minimum(0)),
  top: z.number().check(z.minimum(0)),
  width: z.number().check(z.positive()),
  height: z.number().check(z.positive()),
});

export type HoverRegion = z.infer<typeof hoverRegionSchema>;

export const hoverSubscriptionSchema = z.object({
  subscriptionId: z.string().check(z.minLength(1)),
  region: hoverRegionSchema,
});

export const WINDOW_HOVER_REGION_IPC = {
  subscribe: 'window-hover-region:subscribe',
  unsubscribe: 'window-hover-region:unsubscribe',
  changed: 'window-hover-region:changed',
} as const;

/** What macOS says about the notifications of this application. Both settings are words of the system. */
export interface NotificationPermission {
  /** False where the system cannot be asked. */
  capable: boolean;
  enabled: boolean;
  authorizationStatus: string;
  alertSetting: string;
}

/** Asks the page to explain how to allow notifications. */
export interface NotificationPermissionGuidance {
  permission: NotificationPermission;
  /** Counts how often the user has been asked, this time included. */
  promptCount: number;
}

/** The requests about windows, by channel: their arguments and replies. */
export interface WindowRequests {
  'window:minimize': () => void;
  /** Returns false if the route to a cloud task is invalid. */
  'window:focus-main-window': (
    route?: MainWindowRoute,
    expectedScope?: LocalIdentityScope,
  ) => false | undefined;
  'window:open-main-with-chat': (
    chat: Omit<MainWindowRoute, 'view'>,
    expectedScope?: LocalIdentityScope,
  ) => void;
  /** Returns a data URL, or null if the window cannot be captured. */
  'window:capture-screenshot': (options?: Record<string, unknown>) => string | null;
  /** Takes the envelope of a capability request from a floating surface's page. */
  'floating-surface:invoke': (request: unknown) => unknown;
  'notification-permission:status': () => NotificationPermission;
  'notification-permission:open-settings': () => boolean;
  'notification-permission:dismiss': () => void;
}

/** The one-way messages about windows, by channel: their arguments. */
export interface WindowMessages {
  'window-hover-region:subscribe': [subscription: { subscriptionId: string; region: HoverRegion }];
  'window-hover-region:unsubscribe': [subscriptionId: string];
  'desktop-performance:request-context': [];
  'desktop-performance:report': [report: DesktopPerformanceReport];
}

export interface WindowEvents {
  'main-window:navigate': AuthorizedWindowRoute;
  'window-hover-region:changed': { subscriptionId: string; hovered: boolean };
  'notification-permission:guidance': NotificationPermissionGuidance;
}
