import type { Texts } from '../texts.ts';

export const shellTexts = {
  'shell.refused': {
    en: 'This link has expired or was already used. Start the application again to get a new one; you need not quit it first.',
    zh: '此链接已过期或已被使用。请再次启动应用以获取新链接，无需先退出。',
  },
  'shell.openFile': { en: 'Open file', zh: '打开文件' },
  'shell.openFolder': { en: 'Choose a folder', zh: '选择文件夹' },
  'shell.save': { en: 'Save as', zh: '另存为' },
  'shell.openAddress': { en: 'Open this link in a new tab?', zh: '在新标签页中打开此链接？' },
  'shell.openButton': { en: 'Open', zh: '打开' },
  'shell.chooseButton': { en: 'Choose', zh: '选择' },
  'shell.saveButton': { en: 'Save', zh: '保存' },
  'shell.up': { en: 'Up one level', zh: '上一级' },
  'shell.path': { en: 'Path', zh: '路径' },
  'shell.name': { en: 'Name', zh: '名称' },
  'shell.fileType': { en: 'File type', zh: '文件类型' },
  'shell.newFolder': { en: 'New folder', zh: '新建文件夹' },
  'shell.create': { en: 'Create', zh: '创建' },
  'shell.empty': { en: 'This folder is empty.', zh: '此文件夹为空。' },
  'shell.replace': {
    en: '“{name}” already exists. Do you want to replace it?',
    zh: '“{name}”已存在。要替换它吗？',
  },
  'shell.replaceButton': { en: 'Replace', zh: '替换' },
  'shell.wholeHome': { en: 'Use your entire home folder?', zh: '使用整个主文件夹？' },
  'shell.wholeHome.detail': {
    en: 'This includes all of your personal files. It is safer to choose a folder that holds only the files you need.',
    zh: '其中包含您的所有个人文件。选择只含所需文件的文件夹更安全。',
  },
  'shell.wholeHome.button': { en: 'Use it anyway', zh: '仍然使用' },
  'shell.home': { en: 'Home', zh: '主文件夹' },
  'shell.desktop': { en: 'Desktop', zh: '桌面' },
  'shell.documents': { en: 'Documents', zh: '文档' },
  'shell.downloads': { en: 'Downloads', zh: '下载' },
  'shell.computer': { en: 'Computer', zh: '电脑' },
  'shell.blockedByMacOs': {
    en: 'macOS doesn’t let the application open this folder. Allow it in System Settings, Privacy & Security, Files & Folders, where it may be called “Terminal”.',
    zh: 'macOS 不允许本应用打开此文件夹。请在“系统设置”的“隐私与安全性”>“文件与文件夹”中允许访问，本应用在那里可能显示为“终端”。',
  },
  'shell.unreadable': {
    en: 'Can’t open this folder. It may not exist, or you may not have permission.',
    zh: '无法打开此文件夹。它可能不存在，或您没有访问权限。',
  },
} satisfies Texts;
