import type { EnterpriseSubmission } from '#shared/skills/enterprise-market.ts';
import { readText, withoutEmpty } from '../market/records.ts';
import type { EnterpriseSubmissionService } from './submission-service.ts';

export interface ConnectorSubmission {
  serverKey: string;
  url: string;
  transport: string;
  authType: string;
  presentation: { name: string; description?: string };
  displayNameCn?: string;
  version?: string;
}

/** Submits connectors that members use to their organisation's market. */
export class EnterpriseConnectorSubmissionService {
  readonly #submissions: Pick<EnterpriseSubmissionService, 'submit'>;

  constructor({ submissions }: { submissions: Pick<EnterpriseSubmissionService, 'submit'> }) {
    this.#submissions = submissions;
  }

  submit(input: ConnectorSubmission): Promise<EnterpriseSubmission> {
    const { serverKey, url, transport, authType, presentation, displayNameCn, version } = input;
    return this.#submissions.submit('connector', {
      server_key: serverKey,
      url,
      transport,
      auth_type: authType,
      display_name: presentation.name.trim(),
      ...withoutEmpty({
        display_name_cn: readText(displayNameCn),
        description: readText(presentation.description),
        version,
      }),
      clients: ['desktop'],
    });
  }
}
