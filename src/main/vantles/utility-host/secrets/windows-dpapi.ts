/*
 * Keeps each credential as a file holding the base64 text of what DPAPI encrypted for the current
 * Windows user. Every encryption, decryption and probe starts its own PowerShell process through
 * the injected runner, while the injected file store does the reading, writing and removing. A
 * failed step surfaces as an error naming the key, never the value.
 */
import type {
  ProbeResult,
  RunSecretCommand,
  SecretBackend,
  SecretCommandResult,
  SecretFiles,
} from './secret-backend.ts';

const POWERSHELL_FLAGS = ['-NoLogo', '-NoProfile', '-NonInteractive', '-Command'];
/**
 * Both scripts take their text from standard input, so a credential does not show up in the
 * process arguments. Stop makes any error end the script, which the callers see as a non-zero exit
 * code.
 */
const PREPARE = "$ErrorActionPreference='Stop';Add-Type -AssemblyName System.Security;$text=[Console]::In.ReadToEnd();";
const DPAPI_ENCRYPT_SCRIPT = `${PREPARE}[Console]::Out.Write([Convert]::ToBase64String([Security.Cryptography.ProtectedData]::Protect([Text.Encoding]::UTF8.GetBytes($text),$null,'CurrentUser')))`;
const DPAPI_DECRYPT_SCRIPT = `${PREPARE}[Console]::Out.Write([Text.Encoding]::UTF8.GetString([Security.Cryptography.ProtectedData]::Unprotect([Convert]::FromBase64String($text.Trim()),$null,'CurrentUser')))`;

/** Files that Windows encrypts for the account. */
export class WindowsDpapiSecretBackend implements SecretBackend {
  readonly id = 'windows-dpapi';
  readonly #run: RunSecretCommand;
  readonly #files: SecretFiles;

  constructor(run: RunSecretCommand, files: SecretFiles) {
    this.#run = run;
    this.#files = files;
  }

  async probe(): Promise<ProbeResult> {
    const { code } = await this.#powershell('[Console]::Out.Write("ok")');
    if (code === 0) return { available: true };
    const reason = 'Windows PowerShell is not reachable, so DPAPI cannot encrypt a credential for this account.';
    return { available: false, reason };
  }

  async read(key: string): Promise<string | undefined> {
    const content = await this.#files.read(key);
    // A key without a file is an ordinary miss, and no PowerShell is started for it.
    if (!content) return undefined;
    const { code, stdout } = await this.#powershell(DPAPI_DECRYPT_SCRIPT, content.toString('utf8'));
    if (code !== 0) throw new Error(`Windows DPAPI could not read \`${key}\` (PowerShell exit ${code}).`);
    return stdout;
  }

  async write(key: string, value: string): Promise<void> {
    const { code, stdout } = await this.#powershell(DPAPI_ENCRYPT_SCRIPT, value);
    if (code !== 0) throw new Error(`Windows DPAPI could not encrypt \`${key}\` (PowerShell exit ${code}).`);
    // An empty answer despite exit code 0 must not replace a stored credential that can still be
    // read.
    if (stdout.trim() === '') throw new Error(`Windows DPAPI answered nothing for \`${key}\`.`);
    await this.#files.write(key, stdout.trim());
  }

  remove(key: string): Promise<void> {
    return this.#files.remove(key);
  }

  #powershell(script: string, input?: string): Promise<SecretCommandResult> {
    return this.#run(['powershell.exe', ...POWERSHELL_FLAGS, script], input);
  }
}
