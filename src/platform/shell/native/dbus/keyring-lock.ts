import { type BusConnection, callMethod } from './bus-connection.ts';

/** Returns whether the desktop's keyring can be read without asking the user for its password. */
export async function isKeyringUnlocked(connection: BusConnection): Promise<boolean> {
  const bus = await connection.connect();
  if (!bus) return false;
  const properties = {
    destination: 'org.freedesktop.secrets',
    path: '/org/freedesktop/secrets/aliases/default',
    interface: 'org.freedesktop.DBus.Properties',
    member: 'Get',
    signature: 'ss',
  };
  const name = ['org.freedesktop.Secret.Collection', 'Locked'];
  return callMethod<boolean>(bus, properties, ...name).then(
    (isLocked) => !isLocked,
    () => false,
  );
}
