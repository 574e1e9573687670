import { existsSync, readFileSync } from 'node:fs';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { isRecord } from '#shared/json.ts';
import {
  type ConnectorDocument,
  type ConnectorStorage,
  createEmptyDocument,
} from '../connector-document.ts';
import {
  decodeIdentityConnectorValue,
  encodeIdentityConnectorValue,
  type IdentityEncryptionProvider,
} from '../connector-encryption.ts';
import { ConnectorError } from '../connector-error.ts';
import { replaceFileSync } from './replace-file.ts';

/** Keeps each identity's whole document in one encrypted file, for a store that has no database. */
export function createEncryptedFileStorage(
  userData: string,
  encryption: IdentityEncryptionProvider,
): ConnectorStorage {
  const key = 'document';
  return {
    // A missing file reads as the empty document, so there is nothing to prepare.
    initialize() {},
    load(identityKey) {
      const file = PathManager.identityConnectorConfigPath(userData, identityKey);
      if (!existsSync(file)) return createEmptyDocument(identityKey);
      const value = decodeIdentityConnectorValue(
        encryption,
        { identityKey, key },
        readFileSync(file),
      );
      if (!isRecord(value)) throw new ConnectorError('IDENTITY_CONNECTOR_INVALID_STORE');
      // The store validates every document that it loads.
      return value as unknown as ConnectorDocument;
    },
    commit(_before, after) {
      const { identityKey } = after;
      const bytes = encodeIdentityConnectorValue(encryption, { identityKey, key }, after);
      replaceFileSync(PathManager.identityConnectorConfigPath(userData, identityKey), bytes);
    },
  };
}
