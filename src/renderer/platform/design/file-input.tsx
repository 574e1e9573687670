import type { ComponentProps } from 'react';

type FileInputProps = Pick<
  ComponentProps<'input'>,
  'ref' | 'multiple' | 'accept' | 'aria-label'
> & { onChoose: (files: File[]) => void };

/** A hidden field. A click on it lets the user choose files, also the same ones again. */
export function FileInput({ onChoose, ...attributes }: FileInputProps) {
  return (
    <input
      {...attributes}
      type="file"
      hidden
      onChange={({ target }) => {
        const files = [...(target.files ?? [])];
        target.value = '';
        onChoose(files);
      }}
    />
  );
}
