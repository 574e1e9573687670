import type { ModelValidationErrorCode } from '#shared/models/custom-models.ts';

const messageKeys = {
  API_KEY_REQUIRED: 'errorApiKeyRequired',
  MODEL_REQUIRED: 'errorModelRequired',
  VALIDATION_UNAVAILABLE: 'errorValidationUnavailable',
  ENDPOINT_UNREACHABLE: 'errorEndpointUnreachable',
  API_KEY_INVALID: 'errorApiKeyInvalid',
  MODEL_INVALID: 'errorModelInvalid',
  FORMAT_UNSUITABLE: 'errorFormatUnsuitable',
  VALIDATION_FAILED: 'errorValidationFailed',
  STORAGE_ERROR: 'errorStorage',
  UNKNOWN: 'error',
} as const satisfies Record<ModelValidationErrorCode, string>;

/** Returns the name of the code's text under "customModels", or undefined for any other value. */
export function mapModelValidationError(code: string) {
  return Object.hasOwn(messageKeys, code)
    ? messageKeys[code as ModelValidationErrorCode]
    : undefined;
}
