export function isFreeTierId(id: string): boolean {
  return /[-:]free$/i.test(id.trim());
}
