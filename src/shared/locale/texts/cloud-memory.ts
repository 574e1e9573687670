import type { Texts } from '../texts.ts';

/** The question that is asked before memory moves to the cloud. */
export const cloudMemoryTexts = {
  'memoryMigration.consentTitle': {
    en: 'Keep your memory in the cloud?',
    zh: '将记忆保存到云端？',
  },
  'memoryMigration.consentDetail': {
    en: 'Your assistant’s notes, your profile, its persona and the daily notes move to your account, so that they are the same on all your devices. A copy of the current files stays on this computer.',
    zh: '助手的记忆笔记、您的偏好、助手设定和每日笔记将保存到您的账号中，在您的所有设备上保持一致。当前文件的副本会保留在这台电脑上。',
  },
  'memoryMigration.consentAccept': { en: 'Move to the cloud', zh: '保存到云端' },
  'memoryMigration.consentLater': { en: 'Not now', zh: '暂不' },
} satisfies Texts;
