import os from 'node:os';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { collectTrustedDeviceInfo } from '#main/lib/device/trusted-device-info.ts';
import { buildValues } from '#shared/build-values.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { type AppEdition, resolveAppEdition } from '#shared/profile/app-edition.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { resolveProductDisplayName } from '#shared/profile/product.ts';
import { PRODUCT } from '#shared/profile/product-identity.ts';

/** What an embedded application learns of the program that shows it. */
export function buildBridgeEnvironment() {
  const edition = readEdition();
  return {
    inNuvikWork: true,
    product: PRODUCT,
    productDisplayName: readProductName(),
    version: getApplicationVersion(),
    edition,
    isPremium: isPremium(edition),
    platform: process.platform,
  };
}

/** Describes the computer. It holds serial numbers, so only applications that may ask for them get it. */
export async function buildClientInfo() {
  const device = await collectTrustedDeviceInfo();
  const edition = readEdition();
  const processors = os.cpus();
  return {
    app: {
      version: getApplicationVersion(),
      name: readProductName(),
      locale: getLanguage(),
      packaged: buildValues.isPackaged,
      edition,
      isPremium: isPremium(edition),
    },
    // The browser reports its own version to pages.
    runtime: { shell: '', chromium: '', node: process.versions.node },
    os: {
      platform: process.platform,
      arch: process.arch,
      label: device.operating_system,
      version: os.release(),
      kernelRelease: os.release(),
    },
    device: {
      machineId: device.client_device_id,
      serialNumber: device.serial_number,
      macAddress: device.mac_address,
      model: device.model,
      deviceName: device.device_name,
      loginUsername: device.login_username,
      cpuModel: processors[0]?.model.trim() ?? '',
      cpuCores: processors.length,
      totalMemoryMb: Math.round(os.totalmem() / 1024 ** 2),
    },
  };
}

export type ProfileRegistration =
  | { status: 'not-registered' | 'unsupported-key' }
  | { status: 'available'; value: string };

/** The code with which a product profile answers for the agent programs that it registers. */
export interface AgentRuntimeSlot {
  getRegistration(key: string): unknown;
}

/** The standard profile registers no agent programs, so it has no such code. */
export async function getProfileRegistration(
  key: unknown,
  slot?: AgentRuntimeSlot,
): Promise<ProfileRegistration> {
  if (!slot) {
    const message = 'AgentRuntime registration is not supported by the current profile';
    throw new CodedError('NOT_SUPPORTED', { message });
  }
  if (typeof key !== 'string' || !key.trim()) {
    const message = 'AgentRuntime registration key must be a non-empty string';
    throw new CodedError('INVALID_ARGUMENT', { message });
  }
  const answer = await slot.getRegistration(key.trim());
  const { status, value } = isRecord(answer) ? answer : {};
  if (status === 'not-registered' || status === 'unsupported-key') return { status };
  if (status === 'available' && typeof value === 'string' && value.trim()) {
    return { status, value: value.trim() };
  }
  const message = 'Profile returned an invalid AgentRuntime registration result';
  throw new CodedError('INTERNAL_ERROR', { message });
}

function readEdition(): AppEdition {
  const accounts = getAuthManagerV2();
  return resolveAppEdition({
    authRealm: accounts.getAuthRuntimeContextSnapshot()?.authRealm ?? 'standard',
    enterpriseIdentity: accounts.getUserPlan()?.isPersonalVersion === false,
    profileDeployment: AppProfile.deployment,
  });
}

const isPremium = ({ tier }: AppEdition): boolean => tier === 'enterprisePremium';

const readProductName = (): string => resolveProductDisplayName(getLanguage());
