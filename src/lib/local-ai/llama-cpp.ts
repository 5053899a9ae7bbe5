/**
 * The id by which requests address a model that a llama.cpp server lists. A server started on one file lists that
 * file's path and answers to any name, so the file's name stands for it; every other id is the server's own.
 */
export function llamaCppAddressableModelId(listed: string): string {
  const id = listed.trim();
  const isFilePath = /^(?:[/\\~]|\.{1,2}[/\\]|[A-Za-z]:[/\\])/.test(id) && /\.gguf$/i.test(id);
  return isFilePath ? id.replace(/^.*[/\\]/, '').replace(/\s+/g, '-') : id;
}
