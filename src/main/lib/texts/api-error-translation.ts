import { getLanguage } from '#main/lib/desktop/language.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import {
  ENTERPRISE_CREDIT_EXHAUSTION_ERROR_KEY,
  IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
} from '#shared/messages/agent-error-codes.ts';
import {
  type ApiErrorOverrides,
  type ApiErrorWording,
  findApiErrorName,
} from '#shared/messages/api-error-texts.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { type DynamicTextService, getDynamicTextService } from './dynamic-text-service.ts';
import { findRegionalErrorTexts } from './regional-error-texts.ts';

type CreditShortage = ReturnType<typeof AppProfile.creditShortage.resolve>;

interface TextSources {
  dynamicTexts: Pick<DynamicTextService, 'getSync'>;
  resolveCreditShortage: (language: string) => CreditShortage;
  resolveImageTooLarge: (language: string) => Partial<ApiErrorWording>;
}

const DYNAMIC_TEXT_NAMESPACE = 'api-errors';

/** Returns the texts that replace an error's packaged ones: the profile's, else the server's. */
export function getApiErrorOverrides(
  key: string,
  language: string,
  { dynamicTexts, resolveImageTooLarge, resolveCreditShortage } = getTextSources(),
): ApiErrorOverrides {
  const isCreditShortage =
    findApiErrorName(createTranslator(language), key) === ENTERPRISE_CREDIT_EXHAUSTION_ERROR_KEY;
  const card = isCreditShortage ? resolveCreditShortage(language) : undefined;
  if (card) return { title: card.title, message: card.description, link: card.action ?? null };
  const isImageTooLarge = key === String(IMAGE_INPUT_TOO_LARGE_ERROR_CODE);
  const profile = isImageTooLarge ? resolveImageTooLarge(language) : {};
  const dynamic = dynamicTexts.getSync(DYNAMIC_TEXT_NAMESPACE, language);
  return {
    title: profile.title || dynamic[`error.${key}.title`],
    message: profile.message || dynamic[`error.${key}.message`],
    button: dynamic[`error.${key}.button`],
  };
}

/** Returns the complete texts of an error code, for places that show it outside the window. */
export function getApiErrorTranslation(
  code: number | string,
  language = getLanguage(),
  sources?: TextSources,
): ApiErrorWording {
  const t = createTranslator(language);
  const name = findApiErrorName(t, String(code));
  const { title, message, button } = getApiErrorOverrides(String(code), language, sources);
  // A specific text in English or Chinese helps more than a general one in the user's language.
  const packaged = findRegionalErrorTexts(name, language) ?? {
    title: t(`error.${name}.title`),
    message: t(`error.${name}.message`, { reason: t('error.unknown.message') }),
    button: t('common.close'),
  };
  return {
    title: title || packaged.title,
    message: message || packaged.message,
    button: button || packaged.button,
  };
}

export function refreshApiErrorTexts(): Promise<void> {
  return getDynamicTextService().refresh(DYNAMIC_TEXT_NAMESPACE);
}

function getTextSources(): TextSources {
  return {
    dynamicTexts: getDynamicTextService(),
    resolveCreditShortage: (language) => AppProfile.creditShortage.resolve(language),
    resolveImageTooLarge: (language) => AppProfile.imageInput.resolveTooLarge(language),
  };
}
