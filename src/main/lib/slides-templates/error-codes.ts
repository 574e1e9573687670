export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    slidesTemplates:
      | 'SLIDES_TEMPLATE_EXISTS'
      | 'SLIDES_TEMPLATE_EXPORT_CANCELLED'
      | 'SLIDES_TEMPLATE_FILE_INVALID'
      | 'SLIDES_TEMPLATE_NAME_INVALID'
      | 'SLIDES_TEMPLATE_NOT_FOUND'
      | 'SLIDES_TEMPLATE_PATH_INVALID'
      | 'SLIDES_TEMPLATE_READONLY';
  }
}
