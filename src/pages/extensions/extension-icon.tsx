import { Puzzle } from 'lucide-react';

export function ExtensionIcon({ address }: { address: string | null }) {
  return address ? <img className="extension-icon" src={address} alt="" draggable={false} /> : <Puzzle className="i" />;
}
