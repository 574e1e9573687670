import type { Texts } from '#shared/locale/texts.ts';

/** What the command-line tool of the low-code platform says to the user and to agents. */
export const mainTexts = {
  'cliTools.felto': { en: 'Felto', zh: '菲托' },
  'cliTools.felto.text': {
    en: 'Builds and changes low-code applications in Felto.',
    zh: '在菲托中创建和修改低代码应用。',
  },
  'cliTools.felto.override': {
    en: 'Remove the options that choose another environment, profile, endpoint or account, and run the command again.',
    zh: '请移除本次命令中自定义的认证环境变量或 environment、profile、endpoint 覆盖参数后，重试当前命令。',
  },
  'cliTools.felto.otherAccount': {
    en: 'Felto is signed in with another account or organisation, so the sign-in was stopped. Check both and sign in again.',
    zh: '菲托登录身份不一致，本次认证已停止。请确认当前账号和组织后再登录。',
  },
  'cliTools.felto.notAuthorized': {
    en: 'Felto has not signed you in. Sign in again.',
    zh: '菲托未完成登录，请重新登录。',
  },
  'cliTools.felto.pageOpened': {
    en: 'The sign-in page of Felto has opened in the user’s browser. Ask the user to sign in there, then run this command again.',
    zh: '菲托登录页面已在用户的浏览器中打开。请用户完成登录，然后重新运行此命令。',
  },
} satisfies Texts;
