import { CHANNEL, getRuntimeReleaseVersion } from '#main/lib/config/release.ts';
import type { AppEdition } from '#shared/profile/app-edition.ts';
import { getMachineId } from '../machine-id.ts';
import { getTrackingUserAttributes } from '../tracking-user.ts';

const DEVICE_SOURCE = 'desktop_client';
const RUN_LOCATION = 'local';

interface Deps {
  /** Returns the id by which the organisation knows the user, if it has one. */
  getStaffId: () => string | undefined;
  getEdition: () => AppEdition | undefined;
  readSerialNumber: () => Promise<string>;
  readMachineId?: () => string;
}

/** Returns a function that says who acts, with which program and on which computer. */
export function createCommonDimensions(deps: Deps): () => Readonly<Record<string, string>> {
  const { getStaffId, getEdition, readSerialNumber, readMachineId = getMachineId } = deps;
  let serialNumber: string | undefined;
  return function buildCommonDimensions() {
    if (serialNumber === undefined) {
      // Reading it may need another program, so the first records go without.
      serialNumber = '';
      readSerialNumber().then(
        (serial) => (serialNumber = serial),
        () => {},
      );
    }
    const edition = getEdition();
    return {
      user_id: getTrackingUserAttributes().user_id ?? '',
      staff_id: getStaffId() ?? '',
      client_version: getRuntimeReleaseVersion(),
      os: process.platform,
      arch: process.arch,
      device_id: readOrEmpty(readMachineId),
      serial_number: serialNumber,
      device_source: DEVICE_SOURCE,
      run_location: RUN_LOCATION,
      app_channel: CHANNEL,
      edition: edition?.tier ?? '',
      deployment: edition?.deployment ?? '',
    };
  };
}

function readOrEmpty(read: () => string): string {
  try {
    return read();
  } catch {
    return '';
  }
}
