import type { Texts } from '../texts.ts';

/** Texts about connectors that other screens show too. */
export const connectorTexts = {
  'connectors.title': { en: 'Connectors', zh: '连接器' },
  'connectors.variable': { en: 'Variable {name}', zh: '变量 {name}' },
  'connectors.header': { en: 'Header {name}', zh: '请求头 {name}' },
  'connectors.signIn.at': { en: 'Signs you in at', zh: '登录地址' },
  'connectors.tool': { en: 'Program on this computer', zh: '在此电脑上运行的程序' },
  'connectors.tool.source': { en: 'Program from', zh: '程序来源' },
  'connectors.ownSecret': {
    en: '(a value that you have entered yourself)',
    zh: '（您自己输入的值）',
  },
  'connectors.save': { en: 'Save', zh: '保存' },
  'connectors.parameters.title': { en: 'Set up {name}', zh: '设置 {name}' },
  'connectors.parameters.text': {
    en: 'What you enter is stored encrypted on this computer.',
    zh: '您输入的内容会加密保存在本机。',
  },
  'connectors.parameter.optional': { en: '{label} (optional)', zh: '{label}（选填）' },
  'connectors.parameter.chooseFolder': { en: 'Choose a folder', zh: '选择文件夹' },
  'connectors.parameter.missing': { en: 'Enter a value.', zh: '请填写此项。' },
  'connectors.form.saved': { en: 'Saved', zh: '已保存' },
  'connectors.refused.keyRejected': {
    en: 'The service did not accept the key. Check it and try again.',
    zh: '服务未接受该密钥，请检查后重试。',
  },
  'connectors.refused.keyUntested': {
    en: 'The service could not be reached, so the key could not be tested. Try again later.',
    zh: '无法连接到服务，因此无法验证密钥，请稍后重试。',
  },
  'connectors.refused.packageInvalid': {
    en: 'This file is not a connector package.',
    zh: '该文件不是连接器包。',
  },
  'connectors.refused.unavailable': {
    en: 'This version cannot run this connector.',
    zh: '当前版本无法运行此连接器。',
  },
  'connectors.refused.programFailed': {
    en: 'The program could not be installed. Check your connection, or download it from its website.',
    zh: '无法安装该程序。请检查网络连接，或从其网站下载。',
  },
  'connectors.refused.changed': {
    en: 'The connector has changed in the meantime. Try again.',
    zh: '连接器已发生变化，请重试。',
  },
  'connectors.refused.marketOnly': {
    en: 'This connector can only be set up from its market.',
    zh: '该连接器只能在其市场中设置。',
  },
  'connectors.refused.textInvalid': {
    en: 'This text is not a connector configuration. Copy all of it, including the first and last brace.',
    zh: '此文本不是连接器配置。请复制全部内容，包括首尾的大括号。',
  },
  'connectors.refused.marketBroken': {
    en: 'The market describes this connector wrongly, so it can’t be installed.',
    zh: '市场中对此连接器的描述有误，因此无法安装。',
  },
  'connectors.refused.valueInvalid': {
    en: 'A value contains a line break or another invisible character. Copy it again.',
    zh: '某个值包含换行或其他不可见字符，请重新复制。',
  },
  'connectors.refused.valueMissing': {
    en: 'A required value is missing.',
    zh: '缺少必填项。',
  },
  'connectors.refused.nameTaken': {
    en: 'You already have another connector with this name. Remove it first.',
    zh: '已有另一个同名连接器，请先将其移除。',
  },
  'connectors.refused.linkDiffers': {
    en: 'You already have a connector with this name, and the link would point it to another address or program. Remove it first, or add the new one yourself.',
    zh: '已有同名连接器，而此链接会将其指向其他地址或程序。请先将其移除，或自行添加新的连接器。',
  },
  'connectors.refused.notOffered': {
    en: 'The market no longer offers this connector.',
    zh: '市场已不再提供此连接器。',
  },
  'connectors.refused.signInUnsupported': {
    en: 'This service offers no sign-in that the application supports. Check the URL, or use an API key.',
    zh: '该服务没有应用支持的登录方式。请检查 URL，或使用 API 密钥。',
  },
  'connectors.refused.clientUnknown': {
    en: 'This service lets only registered apps sign in. Under “Edit”, enter the client ID of an app that you register there, or an access token as the header “Authorization”.',
    zh: '该服务仅允许已注册的应用登录。请在“编辑”中填写您在该服务注册的应用的客户端 ID，或将访问令牌填入请求头“Authorization”。',
  },
  'connectors.refused.signInDenied': {
    en: 'The sign-in was refused. Try again, and allow the access in your browser.',
    zh: '登录被拒绝。请重试，并在浏览器中允许访问。',
  },
  'connectors.refused.refreshFailed': {
    en: 'The connectors could not be reloaded. Try again.',
    zh: '无法重新加载连接器，请重试。',
  },
  'connectors.refused.IDENTITY_CONNECTOR_CONFLICT': {
    en: 'A connector with this name already exists. Choose another name.',
    zh: '已存在同名连接器，请换一个名称。',
  },
  'connectors.refused.IDENTITY_CONNECTOR_NOT_FOUND': {
    en: 'This connector no longer exists.',
    zh: '该连接器已不存在。',
  },
  'connectors.refused.IDENTITY_CONNECTOR_PROTECTED_FIELD': {
    en: 'This connector is managed for you and can’t be edited.',
    zh: '该连接器由系统管理，无法编辑。',
  },
  'connectors.refused.IDENTITY_CONNECTOR_ACCESS_DENIED': {
    en: 'Your organisation does not allow this connector.',
    zh: '您的组织不允许使用该连接器。',
  },
} satisfies Texts;
