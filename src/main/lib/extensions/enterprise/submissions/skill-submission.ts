import type { EnterpriseSubmission, SubmissionDraft } from '#shared/skills/enterprise-market.ts';
import type { MarketplaceApiClient } from '../market/marketplace-api-client.ts';
import { readText, withoutEmpty } from '../market/records.ts';
import {
  enterpriseSkillSubmissionPackageFacade,
  type SkillSubmissionPackageFacade,
} from '../../skill-market/submissions/skill-package.ts';
import { EnterprisePluginSubmissionError } from '../../skill-market/submissions/submission-error.ts';
import {
  ENTERPRISE_SUBMISSIONS_PATH,
  type EnterpriseSubmissionService,
} from './submission-service.ts';
import {
  type EnterpriseJupaUploadProvider,
  enterpriseJupaUploadProvider,
  parseUploadCredentials,
} from '../../skill-market/submissions/upload-provider.ts';

interface Deps {
  submissionService: Pick<EnterpriseSubmissionService, 'submit'>;
  apiClient: Pick<MarketplaceApiClient, 'post'>;
  packageFacade?: Pick<SkillSubmissionPackageFacade, 'preparePackage'>;
  jupaUploadProvider?: Pick<EnterpriseJupaUploadProvider, 'upload'>;
  submissionsPath?: string;
  /** Refuses a submission without a description and a version. */
  requirePublishFields?: boolean;
}

/** Submits members' skills to their organisation's market. */
export class EnterpriseSkillSubmissionService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async submit(draft: SubmissionDraft): Promise<EnterpriseSubmission> {
    const {
      submissionService,
      apiClient,
      packageFacade = enterpriseSkillSubmissionPackageFacade,
      jupaUploadProvider = enterpriseJupaUploadProvider,
      submissionsPath = ENTERPRISE_SUBMISSIONS_PATH,
      requirePublishFields = false,
    } = this.#deps;
    const skill = await packageFacade.preparePackage(draft.folderName);
    const version = readText(draft.version) ?? skill.version;
    const description = readText(draft.description) ?? skill.description;
    if (requirePublishFields && (!description || !version)) {
      const reason = 'publish_fields_missing';
      throw new EnterprisePluginSubmissionError('plugin_manifest_invalid', { reason });
    }
    const request = { type: 'skill', name: skill.name };
    const credentials = parseUploadCredentials(
      await apiClient.post(`${submissionsPath}/upload-credentials`, request),
    );
    await jupaUploadProvider.upload(credentials, skill.buffer, skill.fileName);
    return submissionService.submit('skill', {
      upload_id: credentials.upload_id,
      object_key: credentials.object_key,
      name: skill.name,
      display_name: draft.displayName,
      ...withoutEmpty({
        display_name_cn: readText(draft.displayNameCn) ?? skill.nameCn,
        description: description || undefined,
        description_cn: readText(draft.descriptionCn) ?? skill.descriptionCn,
        version,
        category_id: draft.categoryId,
        readme: skill.readme,
      }),
      clients: ['desktop'],
    });
  }
}
