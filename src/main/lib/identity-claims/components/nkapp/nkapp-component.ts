import type { ClaimItem, OpenClaimComponent } from '../component.ts';
import { assertAppChatOwners } from './chat-references.ts';
import { ClaimedAppData } from './claimed-app-data.ts';

/**
 * Takes over what applications have stored. Their sessions go to the owners of the chats, and everything else to one identity.
 * The applications themselves have to be installed again.
 */
export const openNkappComponent: OpenClaimComponent = async (claim) => {
  const parts = await new ClaimedAppData(claim).open();
  if (parts.length === 0) return null;
  const databases = parts.flatMap((part) => [...part.databases.values()]);
  return {
    items: parts.map(({ sourceKey, digest }) => ({ sourceKey, digest })),
    copiedBytes: parts.reduce((sum, { bytes }) => sum + bytes, 0),
    async prepare() {
      for (const part of parts) await part.copy(claim.stage(part.target), claim.signal);
    },
    async verify() {
      const items: ClaimItem[] = [];
      for (const part of parts) {
        items.push({ sourceKey: part.sourceKey, digest: await part.verify() });
      }
      return items;
    },
    commit() {
      const references = databases.flatMap((database) => database.references);
      assertAppChatOwners(claim.database.$client, claim.identityKey, references);
      return [];
    },
    async dispose() {
      for (const database of databases) await database.dispose();
    },
  };
};
