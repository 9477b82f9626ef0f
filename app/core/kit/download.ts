/** Offers a file to the user. The browser reads the content after the click, so the address outlives it a little. */
import { after } from './time.ts';

export function offerFile(name: string, content: Blob): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(content);
  link.download = name;
  document.body.append(link);
  link.click();
  link.remove();
  after(1500, () => URL.revokeObjectURL(link.href));
}

/** A text as part of a file name: characters that a file system refuses become "_". */
export function fileNamePart(text: string): string {
  return text.replace(/[\\/:*?"<>|]/g, '_');
}
