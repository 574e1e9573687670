import type { Secrets } from '#platform/shell/api.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { testIdentityScope } from '#test/identity.ts';
import { createIdentityEncryptionProvider } from '../connectors/connector-encryption.ts';
import { IdentityConnectorSqliteRepository } from '../connectors/connector-repository.ts';
import { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { testSecrets } from './runtime.ts';

/** Opens a store on the current test database. It is initialised for the identities "ann" and "bob". */
export function openStore(secrets: Pick<Secrets, 'encrypt' | 'decrypt'> = testSecrets()) {
  const encryption = createIdentityEncryptionProvider(() => secrets);
  const repository = new IdentityConnectorSqliteRepository({ encryption, log });
  for (const name of ['ann', 'bob']) repository.initialize(testIdentityScope(name).identityKey);
  return { store: new IdentityConnectorConfigStore({ storage: repository, log }), repository };
}
