import os from 'node:os';
import path from 'node:path';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createSecurityModule, type SecurityModule } from './security-module.ts';

const factorRequest = { api: 'nuvikwork.growth.attribution', data: '' };
const maxTokenBytes = 8192;
const supportedPlatforms = new Set(['win32', 'darwin', 'openharmony']);
const controlCharacter = /\p{Cc}/u;

/** What services may know about the device that calls them, as far as this build can tell. */
export interface ClientSecurityContext {
  zuvoToken?: string;
  miniYoxa?: string;
  ip?: string;
  userAgent?: string;
}

type FactorSource = Pick<SecurityModule, 'isAvailable' | 'getFactors'>;

const unavailableModule: SecurityModule = {
  isAvailable: () => false,
  initZuvo: () => -1,
  getZuvoToken: () => ({}),
  getFactors: () => ({}),
};

interface LoadOptions {
  platform?: string;
  load?: () => SecurityModule;
  log?: Pick<CategoryLogger, 'info' | 'warn'>;
}

let loaded: SecurityModule | undefined;

/** Returns the native security module, or a substitute that is unavailable. Never fails. */
export function loadSecurityGuardNative(): SecurityModule {
  loaded ??= openSecurityGuard();
  return loaded;
}

export function openSecurityGuard({
  platform = process.platform,
  load = () => createSecurityModule(platform, path.join(getDeviceUserDataDir(), 'device-token')),
  log = createCategoryLogger('SecurityGuard'),
}: LoadOptions = {}): SecurityModule {
  if (!supportedPlatforms.has(platform)) return unavailableModule;
  try {
    const module = load();
    if (module.isAvailable()) {
      log.info('SecurityGuard native addon loaded');
      return module;
    }
    log.warn('SecurityGuard native addon reported unavailable');
  } catch (error) {
    log.warn('Failed to load SecurityGuard native addon', { error: errorMessage(error) });
  }
  return unavailableModule;
}

interface ContextDeps {
  module: FactorSource;
  readUserAgent: () => string | undefined;
  networkInterfaces: typeof os.networkInterfaces;
  log: Pick<CategoryLogger, 'warn' | 'debug'>;
}

/** Collects what identifies the device. Values that cannot be had are absent. */
export async function collectClientSecurityContext(
  { reportFailure }: { reportFailure?: false } = {},
  deps: Partial<ContextDeps> = {},
): Promise<ClientSecurityContext> {
  const {
    module = loadSecurityGuardNative(),
    readUserAgent = () => undefined,
    networkInterfaces = os.networkInterfaces,
    log = createCategoryLogger('SecurityGuard'),
  } = deps;
  let factors: Readonly<Record<string, string | undefined>> = {};
  try {
    const request = { ...factorRequest, ...(reportFailure === false && { reportFailure }) };
    if (module.isAvailable()) factors = await module.getFactors(request);
  } catch (error) {
    const type = error instanceof Error ? error.name : typeof error;
    log.warn('Failed to collect client security factors', { type });
  }
  const context: ClientSecurityContext = {
    zuvoToken: factors['x-zvt'] || undefined,
    miniYoxa: factors['x-mini-yoxa'] || undefined,
    ip: readQuietly(() => findLocalAddress(networkInterfaces())),
    userAgent: readQuietly(readUserAgent),
  };
  const { zuvoToken, miniYoxa, ip, userAgent } = context;
  log.debug('Client security context collected', {
    hasZuvoToken: zuvoToken !== undefined,
    hasMiniYoxa: miniYoxa !== undefined,
    hasIp: ip !== undefined,
    hasUserAgent: userAgent !== undefined,
  });
  return context;
}

/** Returns the headers of a request to the growth service. */
export function growthSecurityHeaders(context: ClientSecurityContext): Record<string, string> {
  const { zuvoToken, miniYoxa, userAgent } = context;
  const tokens = {
    ...(zuvoToken && { 'ozr-zuvotoken': zuvoToken }),
    ...(miniYoxa && { 'X-Growth-Miniyoxa': miniYoxa }),
  };
  const text = Object.values(tokens).join('');
  const areSafe = !controlCharacter.test(text) && Buffer.byteLength(text) <= maxTokenBytes;
  return {
    'Content-Type': 'application/json',
    ...(areSafe && tokens),
    ...(userAgent && !controlCharacter.test(userAgent) && { 'User-Agent': userAgent }),
  };
}

function findLocalAddress(interfaces: ReturnType<typeof os.networkInterfaces>): string | undefined {
  const addresses = Object.values(interfaces).flatMap((entries) => entries ?? []);
  return addresses.find(({ family, internal }) => family === 'IPv4' && !internal)?.address;
}

function readQuietly(read: () => string | undefined): string | undefined {
  try {
    return read() || undefined;
  } catch {
    return undefined;
  }
}
