import type { CustomIconImage } from '../workspace/custom-icon.ts';

/** How the SSH client proves who the user is: by the agent, a key file, a key or a password in the vault. */
export type VantleAuthentication = 'agent' | 'identity' | 'vault' | 'password';

export interface VantleConnection {
  /** An alias of the SSH client's configuration, a DNS name or an address. */
  host: string;
  user?: string;
  port: number;
  authentication: VantleAuthentication;
  /** The key file of `identity`, an absolute path on this computer. */
  identityFile?: string;
  /** Absent means that a key exchange which quantum computers could undo is refused. */
  allowClassicalKeyExchange?: boolean;
}

/** How a connection to a Vantle was protected when it was last looked at. */
export interface SshProtection {
  state: 'post-quantum' | 'classical' | 'unverified';
  keyExchange?: string;
  serverVersion?: string;
}

export interface VantleSpecs {
  hostname: string;
  platform: string;
  architecture: string;
  cpuCount: number;
  memoryBytes: number;
  memoryAvailableBytes?: number;
  diskBytes: number;
  diskAvailableBytes: number;
  /** Absent where there is no Node.js. */
  nodeVersion?: string;
  uptimeSeconds: number;
}

/** What the last connection check found. */
export interface VantleConnectionStatus {
  state: 'connected' | 'disconnected';
  checkedAt: number;
  latencyMs?: number;
  specs?: VantleSpecs;
  sshProtection?: SshProtection;
  error?: string;
}

interface VantleFields {
  id: string;
  name: string;
  icon: string;
  customSvg?: string;
  /** `#` and six hexadecimal digits. */
  color: string;
  createdAt: number;
  updatedAt: number;
}

/** Where the vault keeps what a Vantle is reached with. */
export interface VantleSecretRefs {
  privateKeyRef?: string;
  passphraseRef?: string;
  publicKeyRef?: string;
  passwordRef?: string;
}

/** One remote Vantle as it is stored. */
export interface VantleEntry extends VantleFields, VantleSecretRefs {
  kind: 'ssh';
  connection: VantleConnection;
  connectionStatus?: VantleConnectionStatus;
  /** Lower comes first. */
  order: number;
  /** A picture's file name in the Vantle's folder. */
  imageFile?: string;
}

interface VantleSecretFlags {
  hasPrivateKey: boolean;
  hasPassphrase: boolean;
  hasPublicKey: boolean;
  hasPassword: boolean;
}

/** A remote Vantle as pages see it. */
export interface PresentedVantleEntry
  extends Omit<VantleEntry, keyof VantleSecretRefs | 'imageFile'>, VantleSecretFlags {
  imageDataUrl?: string;
}

/** This computer. */
export interface LocalVantle extends VantleFields, VantleSecretFlags {
  kind: 'local';
}

export type PresentedVantle = LocalVantle | PresentedVantleEntry;

export interface VantleRegistryState {
  /** This computer first, then the others in the user's order. */
  vantles: PresentedVantle[];
  defaultVantleId: string;
  secureStorageAvailable: boolean;
}

/** What a page submits to add or change a remote Vantle. */
export interface VantleSettingsInput {
  /** Absent for a new one. */
  id?: string;
  name: string;
  icon: string;
  customSvg?: string;
  color: string;
  connection: VantleConnection;
  image?: CustomIconImage;
  clearImage?: boolean;
  /** Of the four secrets an absent one stays as it is, and an empty one is removed. */
  privateKey?: string;
  passphrase?: string;
  publicKey?: string;
  password?: string;
}

/** The SSH client's question about a host key that it does not know. */
export interface VantleHostTrustRequest {
  requestId: string;
  prompt: string;
}

export interface VantleHarnessSelection {
  harnessId: string;
  accountId?: string;
  install?: boolean;
  update?: boolean;
}

export interface VantleGitConfiguration {
  enabled: boolean;
  host: 'github' | 'any';
  privateKeyRef?: string;
  publicKeyFingerprint?: string;
  publicKey?: string;
}

/** What a set-up is asked to do. It is written into a journal, so it never holds a secret. */
export interface VantleSetupConfiguration {
  selectedHarnesses: VantleHarnessSelection[];
  synchronizeAccounts: boolean;
  synchronizeConfiguration: boolean;
  git: VantleGitConfiguration;
  packageUpgrades: boolean;
}

/** As a page asks for it: a git key may come along, which goes into the vault. */
export interface VantleSetupRequest {
  configuration: Partial<Omit<VantleSetupConfiguration, 'git' | 'selectedHarnesses'>> &
    Pick<VantleSetupConfiguration, 'selectedHarnesses'> & { git?: Partial<VantleGitConfiguration> };
  gitIdentity?: { privateKey: string };
}

export interface VantleAgentScriptRequest {
  platform: 'linux' | 'darwin' | 'win32';
  identity: boolean;
  bootstrapNode: boolean;
}

/** A pasted registration code, and what the user wants otherwise than it says. */
export interface VantleAgentRegistration {
  code: string;
  host?: string;
  user?: string;
  name?: string;
  port?: number;
}

/** What lies in a folder of another machine, by its absolute paths there. */
export interface VantleFolders {
  path: string;
  /** Absent at the top. */
  parent?: string;
  folders: { name: string; path: string }[];
}

/** Folders of any two machines, by their absolute paths there. */
export interface TransferReviewInput {
  sourceVantleId: string;
  sourceRoot: string;
  targetVantleId: string;
  targetRoot: string;
}

/** What a transfer would copy. */
export interface TransferReview extends TransferReviewInput {
  id: string;
  /** Links count, folders do not. */
  files: number;
  bytes: number;
  /** Folders that stay behind because installing packages or building makes them again. */
  madeAnew: string[];
  /** Links that stay behind because they lead out of the folder. */
  outerLinks: string[];
  expiresAt: number;
}
