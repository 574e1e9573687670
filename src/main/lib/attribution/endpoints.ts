import { loadDovriDotEnv } from '#main/lib/config/device-environment/device-environment.ts';
import { buildValues } from '#shared/build-values.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';

const baseUrlVariable = 'NUVIKWORK_GROWTH_BASE_URL';
const queryPath = '/attribution/query';
export const reportPath = '/attribution/report';

type Variables = Readonly<Record<string, string | undefined>>;

interface Sources {
  environment?: Variables;
  readDeviceEnvironment?: () => Variables;
  isPackaged?: boolean;
  readProfile?: () => string | undefined;
}

/**
 * Returns the address at which the growth service answers queries, or undefined if none is configured. An empty variable
 * switches the service off.
 */
export function getGrowthQueryEndpoint({
  environment = process.env,
  readDeviceEnvironment = loadDovriDotEnv,
  isPackaged = buildValues.isPackaged,
  readProfile = () => AppProfile.bizSource('growth', 'baseUrl'),
}: Sources = {}): URL | undefined {
  const baseUrl =
    environment[baseUrlVariable] ??
    readDeviceEnvironment()[baseUrlVariable] ??
    (isPackaged ? readProfile() : undefined);
  const base = parseBaseUrl(baseUrl?.trim() ?? '');
  return base && new URL(queryPath, base);
}

function parseBaseUrl(text: string): URL | undefined {
  if (!URL.canParse(text)) return undefined;
  const url = new URL(text);
  const isLocal = url.hostname === 'localhost' || url.hostname === '127.0.0.1';
  const isAllowed = url.protocol === 'https:' || (url.protocol === 'http:' && isLocal);
  // An empty query or fragment leaves its separator in the address only.
  const isPlain = !url.username && !url.password && url.pathname === '/' && !/[?#]/.test(text);
  return isAllowed && isPlain ? url : undefined;
}
