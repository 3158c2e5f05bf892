import { useRef } from 'react';
import { Button, type ButtonProps } from './Button';

interface FileButtonProps extends ButtonProps {
  accept?: string;
  /** The name of the hidden file field. */
  inputLabel?: string;
  inputId?: string;
  onFile: (file: File) => void;
}

/** A button that opens the file picker. The same file can be chosen twice in a row. */
export function FileButton({ accept, inputLabel, inputId, onFile, ...props }: FileButtonProps) {
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <Button variant="outline" size="sm" {...props} onClick={() => input.current?.click()} />
      <input
        ref={input}
        id={inputId}
        type="file"
        hidden
        accept={accept}
        aria-label={inputLabel}
        onChange={({ target }) => {
          const file = target.files?.[0];
          target.value = '';
          if (file) onFile(file);
        }}
      />
    </>
  );
}
