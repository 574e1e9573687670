import { marketPrefix } from '#shared/extension-market/paths.ts';
import type { ConfigurationService } from '../configuration/configuration-service.ts';
import { json, type Route } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';

const kinds = ['skills', 'connectors', 'expert-kits'];

/** Serves the lists of featured items that the configuration holds. By default there are none. */
export function createFeaturedListRoutes(deps: {
  accounts: Accounts;
  configuration: ConfigurationService;
}): Route[] {
  return kinds.map((kind) =>
    deps.accounts.route('GET', `${marketPrefix}/featured/${kind}`, ({ identity }) => {
      const { [kind]: items = [] } = deps.configuration.read('featured-items', identity);
      return json({ items });
    }),
  );
}
