import { defineGate } from '#main/lib/config/gates/gate.ts';
import { parseIfText } from '#main/lib/config/gates/value-rules.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord } from '#shared/json.ts';
import { kpwSiteStrategy } from '../site/kpw-site.ts';

/** Lets the tool use the organisation's credential, so that its members need no sign-in of their own. */
const silentAccessGate = defineGate({
  key: 'kpw.silent-access',
  defaultValue: false,
  changeMessage: 'KPW silent access feature gate updated',
  rule(value) {
    const parsed = parseIfText(value);
    if (isRecord(parsed) && typeof parsed.enabled === 'boolean') return parsed.enabled;
    createCategoryLogger('CliConnectors').warn('Ignoring malformed KPW gate response');
    return undefined;
  },
});

export function isKpwSilentAccessEnabled(): boolean {
  return silentAccessGate.get() && kpwSiteStrategy.resolve().managedAuthAllowed;
}

/** Calls the listener when the gate opens or closes for the signed-in identity. */
export const onKpwSilentAccessChanged = silentAccessGate.onChange;
