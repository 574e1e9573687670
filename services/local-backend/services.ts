import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { ConfigurationService } from './configuration/configuration-service.ts';
import { json, HttpError, type Route } from './core/call.ts';
import { faultSchema, FaultInjector } from './core/fault-injector.ts';
import { Router } from './core/router.ts';
import { isSameSecret } from './core/secrets.ts';
import { HttpdnsService } from './httpdns/httpdns-service.ts';
import { modelAnswerSchema } from './models/model-answer.ts';
import { ModelGateway } from './models/model-gateway.ts';
import type { ModelSettings } from './models/model-server.ts';
import { Accounts, type AccountsOptions, bearerOf } from './sign-in/accounts.ts';
import type { Messenger } from './sign-in/qr-sign-in.ts';
import { SignInService } from './sign-in/sign-in-service.ts';

export interface ServicesOptions extends ModelSettings, AccountsOptions {
  /** Confirms QR code scans. Without it, that way to sign in is unavailable. */
  messenger?: Messenger;
  /** Enables the control routes, which require this token, and the request log. */
  controlToken?: string;
}

export interface Services {
  router: Router;
  accounts: Accounts;
  configuration: ConfigurationService;
  httpdns: HttpdnsService;
  models: ModelGateway;
  faultInjector: FaultInjector;
}

/** Creates the services. A new service adds its module and its routes here. */
export function createServices(options: ServicesOptions): Services {
  const accounts = new Accounts(options);
  const configuration = new ConfigurationService({ ...options, accounts });
  const models = new ModelGateway({ ...options, accounts });
  const httpdns = new HttpdnsService(options);
  const faultInjector = new FaultInjector();
  const services = { accounts, configuration, httpdns, models, faultInjector };
  const routes: Route[] = [
    { method: 'HEAD', path: '/algo/api/v1/ping', handle: () => ({}) },
    ...new SignInService(accounts, options.messenger).routes,
    ...configuration.routes,
    ...httpdns.routes,
    ...models.routes,
  ];
  const { controlToken } = options;
  const router = controlToken
    ? new Router([...routes, ...controlRoutes(services, controlToken)], faultInjector)
    : new Router(routes);
  return { ...services, router };
}

const configurationValueSchema = z.strictObject({
  namespace: z.string(),
  key: z.string(),
  value: z.unknown(),
});

/** Returns the routes by which tests in other processes control the services. */
function controlRoutes(services: Omit<Services, 'router'>, token: string): Route[] {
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
    control('expire-tokens', z.strictObject({}), () => services.accounts.expireTokens()),
    control('configuration', configurationValueSchema, ({ namespace, key, value }) =>
      services.configuration.set(namespace, key, value),
    ),
  ];
}
