import { MODEL_ACTIVITY_API_PATH } from '#shared/models/model-activity.ts';
import type { ConfigurationService } from '../configuration/configuration-service.ts';
import { json, type Route } from '../core/call.ts';
import { accessTokenOfSignedCall } from '../core/signed-requests.ts';
import type { Accounts } from '../sign-in/accounts.ts';

/** Serves the activities that the configuration lists for models. By default there are none. */
export function createModelActivityRoute(deps: {
  accounts: Accounts;
  configuration: ConfigurationService;
}): Route {
  return {
    method: 'GET',
    path: MODEL_ACTIVITY_API_PATH,
    handle(call) {
      const headers = { authorization: `Bearer ${accessTokenOfSignedCall(call) ?? ''}` };
      const { identity } = deps.accounts.requireAccess({ ...call, headers });
      const { activities = [] } = deps.configuration.read('model-activities', identity);
      return json({ activities, queryAt: Date.now() });
    },
  };
}
