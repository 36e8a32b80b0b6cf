import { useState } from 'react';

/** What is typed into the form for a new machine. `textField` has what an input needs. */
export function useHostForm<Form extends Record<string, string>>(empty: Form, isBusy: boolean) {
  const [form, setForm] = useState(empty);
  const textField = (name: keyof Form) => ({
    value: form[name],
    disabled: isBusy,
    autoComplete: 'off',
    onChange: ({ target }: { target: HTMLInputElement }) =>
      setForm((now) => ({ ...now, [name]: target.value })),
  });
  return { form, setForm, textField };
}
