import { PairingNotices } from './pairing/pairing-notices.ts';
import { RemoteControlEntry } from './remote-control-entry.ts';

/** What the window does for chat apps while their page is closed. */
export function ChannelEvents() {
  return (
    <>
      <RemoteControlEntry />
      <PairingNotices />
    </>
  );
}
