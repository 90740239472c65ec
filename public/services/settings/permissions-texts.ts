/** The words with which device permissions are asked for and shown. */
export const STRINGS = {
  camera: {
    name: 'Camera',
    ask: 'Allow the camera?',
    reason: 'The camera is used only while you scan a barcode.',
    blocked: 'The camera is turned off for this app.',
    fallback: 'You can type the barcode instead.',
  },
  microphone: {
    name: 'Microphone',
    ask: 'Allow the microphone?',
    reason: 'The microphone is used only while you speak an entry or a note.',
    blocked: 'The microphone is turned off for this app.',
    fallback: 'You can type instead.',
  },
  files: {
    name: 'Files and photos',
    reason: 'Files are chosen with the system picker and saved through the share sheet, so no permission is needed.',
  },
  continue: 'Continue',
  notNow: 'Not now',
  openSettings: 'Open Settings',
  settingsHow: 'Allow it in system settings, then come back to the app.',
  browserSettingsHow: 'Allow it in this browser’s site settings, then try again.',
  allow: 'Allow',
  unavailable: 'This device has no way to use it here.',
  status: {
    granted: 'Allowed',
    prompt: 'Not asked yet',
    denied: 'Not allowed — you can allow it',
    blocked: 'Blocked — change it in system settings',
    unavailable: 'Not available on this device',
    'not-needed': 'No permission needed',
  },
} as const;
