import type { TextKey } from '#shared/locale/translate.ts';
import { type LinuxCapabilities, systemSocat } from './capabilities.ts';
import type { ProbeHost } from './linux-runtime.ts';

const installCommands = [
  ['/usr/bin/apt', 'sudo apt install bubblewrap socat'],
  ['/usr/bin/dnf', 'sudo dnf install bubblewrap socat'],
  ['/usr/bin/zypper', 'sudo zypper install bubblewrap socat'],
  ['/usr/bin/pacman', 'sudo pacman -S bubblewrap socat'],
] as const;

/** Exempts Bubblewrap alone, which is safer than lifting the restriction for every program. */
const appArmorCommand =
  "echo 'abi <abi/4.0>, profile bwrap /usr/bin/bwrap flags=(unconfined) { userns, }' " +
  '| sudo tee /etc/apparmor.d/bwrap && sudo apparmor_parser -r /etc/apparmor.d/bwrap';

/** Returns how the user can make the sandbox work, if the cause is a known one. */
export function findRemedy(
  { errorCode, reason }: LinuxCapabilities,
  { exists }: Pick<ProbeHost, 'exists'>,
): { text: TextKey; command?: string } | undefined {
  if (errorCode === 'VZX_LINUX_USERNS_UNAVAILABLE') {
    if (exists('/proc/sys/kernel/apparmor_restrict_unprivileged_userns')) {
      return { text: 'sandbox.remedy.appArmor', command: appArmorCommand };
    }
    const debianSwitch = exists('/proc/sys/kernel/unprivileged_userns_clone')
      ? ' kernel.unprivileged_userns_clone=1'
      : '';
    const command = `sudo sysctl -w user.max_user_namespaces=15000${debianSwitch}`;
    return { text: 'sandbox.remedy.userNamespaces', command };
  }
  if (!reason?.endsWith(': not installed')) return undefined;
  return {
    text: reason.startsWith(systemSocat) ? 'sandbox.remedy.socat' : 'sandbox.remedy.bubblewrap',
    command: installCommands.find(([manager]) => exists(manager))?.[1],
  };
}
