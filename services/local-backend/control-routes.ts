import * as z from 'zod';
import { isSameSecret } from '#platform/system/same-secret.ts';
import { parseJson } from '#shared/json.ts';
import type { AccountSettings } from './account/account-settings.ts';
import type { TrustedDevices } from './account/trusted-devices.ts';
import type { AppMarket } from './app-market/app-market.ts';
import type { ConfigurationService } from './configuration/configuration-service.ts';
import { HttpError, json, type Route } from './core/call.ts';
import { type FaultInjector, faultSchema } from './core/fault-injector.ts';
import type { SocketRouter } from './core/sockets.ts';
import type { DeviceService } from './devices/device-service.ts';
import { modelAnswerSchema } from './models/model-answer.ts';
import type { ModelGateway } from './models/model-gateway.ts';
import { type Inbox, newMessageSchema } from './notification-center/inbox.ts';
import {
  type NotificationService,
  pushedEventSchema,
} from './notification-center/notification-service.ts';
import type { OrganisationMarket } from './organisation-market/organisation-market.ts';
import { type Accounts, bearerOf } from './sign-in/accounts.ts';

const configurationValueSchema = z.strictObject({
  namespace: z.string(),
  key: z.string(),
  value: z.unknown(),
});

const settingsChangeSchema = z.strictObject({ identity: z.string(), change: z.looseObject({}) });

const inboxRequestSchema = z.strictObject({ identity: z.string(), message: newMessageSchema });

const deviceReviewSchema = z.strictObject({
  identity: z.string(),
  status: z.enum(['approved', 'rejected']),
});

/** What an organisation requires of its members from now on. */
const requiredResourcesSchema = z.strictObject({
  organisation: z.string(),
  skills: z.array(z.string()).default([]),
  plugins: z.array(z.string()).default([]),
  connectors: z.array(z.string()).default([]),
  entries: z.array(z.unknown()).default([]),
});

interface ControlledServices {
  accounts: Accounts;
  accountSettings: AccountSettings;
  appMarket: AppMarket;
  configuration: ConfigurationService;
  devices: DeviceService;
  faultInjector: FaultInjector;
  inbox: Inbox;
  models: ModelGateway;
  notifications: NotificationService;
  organisationMarket: OrganisationMarket;
  sockets: SocketRouter;
  trustedDevices: TrustedDevices;
}

/** Returns the routes by which tests in other processes control the services. */
export function controlRoutes(services: ControlledServices, token: string): Route[] {
  const control = <Input>(
    path: string,
    schema: z.ZodType<Input>,
    act: (input: Input) => unknown,
  ): Route => ({
    method: 'POST',
    path: `/control/${path}`,
    handle: (call) => {
      if (!isSameSecret(bearerOf(call), token)) {
        throw new HttpError('UNAUTHORIZED', json({ error: 'invalid_token' }, 401));
      }
      const input = schema.safeParse(parseJson(call.body.toString()));
      if (!input.success) return json({ error: input.error.message }, 400);
      return json(act(input.data) ?? {});
    },
  });
  return [
    control('answers', z.array(modelAnswerSchema), (answers) => services.models.arrange(answers)),
    control('faults', z.array(faultSchema), (faults) => services.faultInjector.arrange(faults)),
    control('requests', z.strictObject({ path: z.string() }), ({ path }) =>
      services.faultInjector.received.filter((request) => request.path === path),
    ),
    control(
      'notifications',
      z.strictObject({ userId: z.string(), event: pushedEventSchema }),
      ({ userId, event }) => services.notifications.push(userId, event),
    ),
    control('inbox', inboxRequestSchema, ({ identity, message }) =>
      services.inbox.send(identity, message),
    ),
    control('request-logs', z.strictObject({ identity: z.string() }), ({ identity }) => {
      const { id, userId } = services.accounts.identities.find(({ id }) => id === identity) ?? {};
      if (id && userId) services.devices.requestLogs(id, userId);
    }),
    control('account-settings', settingsChangeSchema, ({ identity, change }) =>
      services.accountSettings.update(identity, change),
    ),
    control('review-devices', deviceReviewSchema, ({ identity, status }) =>
      services.trustedDevices.review(identity, status),
    ),
    control('organisation-market', requiredResourcesSchema, ({ organisation, ...required }) =>
      services.organisationMarket.states.update(organisation, () => ({ required })),
    ),
    control('revoke-app-signing-key', z.strictObject({}), () => services.appMarket.keys.revoke()),
    control('cut-connections', z.strictObject({}), () => services.sockets.cut()),
    control('expire-tokens', z.strictObject({}), () => services.accounts.expireTokens()),
    control('configuration', configurationValueSchema, ({ namespace, key, value }) =>
      services.configuration.set(namespace, key, value),
    ),
    // For tests that share the services. The application signs out before it, and in again after it.
    control('begin-anew', z.strictObject({}), () => {
      services.models.forgetArranged();
      services.faultInjector.clear();
      services.configuration.restoreDefaults();
      services.accounts.replaceLocalUser();
    }),
  ];
}
