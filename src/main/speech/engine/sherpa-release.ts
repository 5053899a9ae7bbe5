/** A package with the engine's compiled part, as the registry publishes it. */
export interface SherpaPackage {
  name: string;
  /** `sha512-` and the digest of its archive in Base64. */
  integrity: string;
}

export const SHERPA_VERSION = '1.13.8';

/** By `process.platform`, a hyphen and `process.arch`. */
export const PLATFORM_PACKAGES: Readonly<Record<string, SherpaPackage>> = {
  'darwin-arm64': {
    name: 'sherpa-onnx-darwin-arm64',
    integrity: 'sha512-FPNgJMgnWVl/KhRTIhG3KL3A4Om63Rn4YKXc9/uHY7SzLcvqLJLc/h7UBWJwduXvv7K18t5NpxHR6XgXn4sjWw==',
  },
  'darwin-x64': {
    name: 'sherpa-onnx-darwin-x64',
    integrity: 'sha512-7BLRpjM6w4f9W46/nmkmq8lEKUayhebvcpslCVQ+6QN2uReYlZEMDZlSpXMjme+hUFrPfRz8P3UNq8ep/4d19g==',
  },
  'linux-arm64': {
    name: 'sherpa-onnx-linux-arm64',
    integrity: 'sha512-Tlg7a70b/Wge3OF8IgTHF9jhSVCsLyKQKhwc4BsJ5A+dL/SrFtGBjzuHp4XeLhiiOT7afCxX5PdSn/D4c8Lnuw==',
  },
  'linux-x64': {
    name: 'sherpa-onnx-linux-x64',
    integrity: 'sha512-6plnhjagsSeTntCgnlag86hWbs/uZE9Crms1LgOb68/1nKsIQjMd+WG519m+aPwT6TrsBOiEMzrx41t8sL5L5g==',
  },
  'win32-x64': {
    name: 'sherpa-onnx-win-x64',
    integrity: 'sha512-oZF1c9VPOKtMwn83Bboc5XSWL+76BRoyB3eUuVnCknBKxwSULZU2Foia9VHWzU+n4I12rPsP6z6H9Rp1hD9o8g==',
  },
};
