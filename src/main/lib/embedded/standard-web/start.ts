import { getStandardWebLinks } from '#main/lib/in-app-browser/links/standard-web-links.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { exposeFeatureFlag } from '#main/lib/remote-config/page-flags.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { businessPageAutoLoginFlag, standardWebFlag } from '#shared/standard-web/flag.ts';
import { businessPageAutoLoginGate, linkRulesGate } from './link-rules.ts';
import { getLocalApps } from './local-apps.ts';
import { followStandardWeb } from './standard-web.ts';

/** Follows the rules that say which links open as business pages, until disposed. */
export function startStandardWeb(): Dispose {
  const links = getStandardWebLinks();
  const { manifests } = getLocalApps();
  const applyRules = (): void => {
    const { rules = [], enabled = true } = linkRulesGate.get() ?? {};
    try {
      links.replaceStandardWebLinkRules(rules, enabled, manifests);
    } catch (error) {
      const log = createCategoryLogger('StandardWeb');
      log.warn('Failed to apply the link rules', { error: errorMessage(error) });
    }
  };
  applyRules();
  const disposals = [
    linkRulesGate.onChange(applyRules),
    exposeFeatureFlag(standardWebFlag, {
      get: () => links.standardWebAppCatalog.length + manifests.length > 0,
      onChange: (listener) => links.onChanged(listener),
    }),
    exposeFeatureFlag(businessPageAutoLoginFlag, businessPageAutoLoginGate),
    followStandardWeb(),
  ];
  return () => disposeAll(disposals);
}
